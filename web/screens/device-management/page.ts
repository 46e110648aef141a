type Device = { kind: "converter"; id: number } | { kind: "controller"; id: number; converterId: number };

/**
 * What the converters and the controllers of the page know of each other. Each side puts in its own operations when it
 * starts; until then they do nothing.
 */
export const page = {
  /** Whether the timer may reload the list. */
  interviewConvertersActive: false,
  interviewControllersActive: false,

  /** Lists all controllers, or those of one converter. */
  GetControllers: (_converterId?: number, _onDraw?: () => void): void => {},
  HideInfoController: (): void => {},
  HideHistoryController: (): void => {},

  /** Asks the user to type the name of the device, and removes it. */
  openDeleteDialog: (_device: Device & { type?: string; name?: string }): void => {},
};
