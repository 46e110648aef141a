# What the Windows installer has to do for the data, which lies in the installation folder. It is an include script for
# an assisted installer of electron-builder:
#   "nsis": { "oneClick": false, "allowToChangeInstallationDirectory": true, "include": "desktop/installer.nsh" }

# The packager's script offers the folder that an earlier installation has left in the registry. Where there is none,
# ours is put there for as long as the installer runs. Only real installations have an UninstallString, too.
!macro offerFolder HIVE FOLDER
  ReadRegStr $R0 ${HIVE} "${INSTALL_REGISTRY_KEY}" InstallLocation
  ${If} $R0 == ""
    WriteRegStr ${HIVE} "${INSTALL_REGISTRY_KEY}" InstallLocation "${FOLDER}"
  ${EndIf}
!macroend

!macro withdrawOffer HIVE
  ReadRegStr $R0 ${HIVE} "${UNINSTALL_REGISTRY_KEY}" UninstallString
  ${If} $R0 == ""
    DeleteRegValue ${HIVE} "${INSTALL_REGISTRY_KEY}" InstallLocation
    DeleteRegKey /ifempty ${HIVE} "${INSTALL_REGISTRY_KEY}"
  ${EndIf}
!macroend

# Offers that an interrupted run has left would pass for installations.
!macro preInit
  !ifndef BUILD_UNINSTALLER
    SetRegView 64
    !insertmacro withdrawOffer HKCU
    !insertmacro withdrawOffer HKLM
  !endif
!macroend

# The mode is known now, and its folder is worked out again: a silent installation has no page that would do it. One on
# the command line still wins. Without an administrator's rights nothing is written for all users; an installation for
# all users starts itself again with them, and comes by here once more.
!macro customInit
  StrCpy $R1 $WINDIR 2
  !insertmacro offerFolder HKCU "$PROFILE\Tessaro"
  !insertmacro offerFolder HKLM "$R1\Tessaro"
  ${If} $installMode == "all"
    !insertmacro setInstallModePerAllUsers
  ${Else}
    !insertmacro setInstallModePerUser
  ${EndIf}
!macroend

!macro customInstall
  !insertmacro withdrawOffer HKCU
  !insertmacro withdrawOffer HKLM
!macroend

# Every update uninstalls the earlier version first, and the packager's own way empties the whole folder. So only the
# program's files go, each by its name.
!macro customRemoveFiles
  Delete "$INSTDIR\${APP_EXECUTABLE_FILENAME}"
  Delete "$INSTDIR\${UNINSTALL_FILENAME}"
  Delete "$INSTDIR\uninstallerIcon.ico"
  Delete "$INSTDIR\*.dll"
  Delete "$INSTDIR\*.pak"
  Delete "$INSTDIR\icudtl.dat"
  Delete "$INSTDIR\snapshot_blob.bin"
  Delete "$INSTDIR\v8_context_snapshot.bin"
  Delete "$INSTDIR\vk_swiftshader_icd.json"
  Delete "$INSTDIR\LICENSE.electron.txt"
  Delete "$INSTDIR\LICENSES.chromium.html"
  Delete "$INSTDIR\version"
  RMDir /r "$INSTDIR\resources"
  RMDir /r "$INSTDIR\locales"
  # A folder can't go while it is the working directory, and this one goes only when it is empty.
  SetOutPath $TEMP
  RMDir "$INSTDIR"
!macroend
