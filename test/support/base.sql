/* A small site as the first version of the system left it. :id stands for the engine's own kind of key, :now for the time. */
CREATE TABLE "Converters" (
  "id" :id, "name" VARCHAR(255), "desc" VARCHAR(255), "state" VARCHAR(255) NOT NULL,
  "address" VARCHAR(255) NOT NULL, "port" INTEGER NOT NULL, "connType" VARCHAR(255) NOT NULL,
  "type" VARCHAR(255), "serial" VARCHAR(255), "firmwareVersion" VARCHAR(255), "mode" VARCHAR(255),
  "status" VARCHAR(255) NOT NULL DEFAULT 'CREATED',
  "createdAt" TIMESTAMPTZ NOT NULL, "updatedAt" TIMESTAMPTZ NOT NULL
);
CREATE TABLE "Entities" (
  "id" :id, "name" VARCHAR(255) NOT NULL, "comment" VARCHAR(255), "color" VARCHAR(255),
  "isPeriodInheritance" BOOLEAN, "deletedDate" INTEGER, "state" INTEGER NOT NULL DEFAULT 0, "parentId" INTEGER,
  "createdAt" TIMESTAMPTZ NOT NULL, "updatedAt" TIMESTAMPTZ NOT NULL
);
CREATE TABLE "Controllers" (
  "id" :id, "idOnBus" INTEGER NOT NULL, "type" VARCHAR(255) NOT NULL, "name" VARCHAR(255),
  "desc" VARCHAR(255), "state" VARCHAR(255), "inverseDirection" BOOLEAN NOT NULL, "serial" VARCHAR(255) UNIQUE,
  "lockOpenTime" INTEGER DEFAULT 4, "waitForOpenTime" INTEGER DEFAULT 4, "waitForLoseTime" INTEGER DEFAULT 4,
  "fireMode" INTEGER DEFAULT 0, "securMode" INTEGER DEFAULT 0, "blockMode" INTEGER DEFAULT 0,
  "utcTimeZoneId" INTEGER DEFAULT 0, "clearMemory" BOOLEAN NOT NULL DEFAULT false,
  "converterId" INTEGER NOT NULL REFERENCES "Converters" ("id") ON DELETE CASCADE ON UPDATE CASCADE,
  "entityId" INTEGER REFERENCES "Entities" ("id") ON DELETE SET NULL ON UPDATE CASCADE,
  "createdAt" TIMESTAMPTZ NOT NULL, "updatedAt" TIMESTAMPTZ NOT NULL
);
CREATE TABLE "PassPoints" (
  "id" :id, "name" VARCHAR(255), "state" BOOLEAN NOT NULL DEFAULT false,
  "controllerId" INTEGER NOT NULL REFERENCES "Controllers" ("id") ON DELETE CASCADE ON UPDATE CASCADE,
  "insideEntityId" INTEGER REFERENCES "Entities" ("id") ON DELETE CASCADE,
  "outsideEntitysId" INTEGER REFERENCES "Entities" ("id") ON DELETE CASCADE,
  "createdAt" TIMESTAMPTZ NOT NULL, "updatedAt" TIMESTAMPTZ NOT NULL
);
CREATE TABLE "Departments" (
  "id" :id, "name" VARCHAR(255) NOT NULL, "comment" VARCHAR(255), "accessTypeSource" VARCHAR(255) NOT NULL,
  "parentId" INTEGER NOT NULL DEFAULT 0, "createdAt" TIMESTAMPTZ NOT NULL, "updatedAt" TIMESTAMPTZ NOT NULL
);
CREATE TABLE "Employees" (
  "id" :id, "fullName" VARCHAR(255) NOT NULL, "shortName" VARCHAR(255) DEFAULT '', "sex" INTEGER,
  "birthday" INTEGER, "position" VARCHAR(255) DEFAULT '', "personalNumber" VARCHAR(255), "comment" VARCHAR(255),
  "description" TEXT, "imgDist" VARCHAR(255), "accessTypeSource" VARCHAR(255) NOT NULL,
  "inGroup" BOOLEAN NOT NULL DEFAULT false, "isGuest" BOOLEAN NOT NULL DEFAULT true,
  "state" INTEGER NOT NULL DEFAULT 0, "createdAt" TIMESTAMPTZ NOT NULL, "updatedAt" TIMESTAMPTZ NOT NULL
);
CREATE TABLE "Identifiers" (
  "id" :id, "number" VARCHAR(255) NOT NULL, "pinCode" INTEGER, "modeType" INTEGER, "length" INTEGER,
  "validFrom" INTEGER, "validTo" INTEGER, "active" INTEGER, "accessTypeSource" VARCHAR(255),
  "isGuest" BOOLEAN NOT NULL DEFAULT false, "isActiveInTheZone" BOOLEAN DEFAULT false,
  "employeeId" INTEGER REFERENCES "Employees" ("id") ON DELETE CASCADE ON UPDATE CASCADE,
  "identifierTypeId" INTEGER DEFAULT 2, "createdAt" TIMESTAMPTZ NOT NULL, "updatedAt" TIMESTAMPTZ NOT NULL
);
CREATE TABLE "IdentifierLogs" (
  "id" :id, "codeEvent" VARCHAR(255), "time" BIGINT, "patternAssets" VARCHAR(255), "user" VARCHAR(255),
  "employeeId" INTEGER REFERENCES "Employees" ("id") ON DELETE SET NULL ON UPDATE CASCADE,
  "identifierId" INTEGER NOT NULL
);
CREATE TABLE "EmployeeLogs" (
  "id" :id, "codeEvent" VARCHAR(255), "time" BIGINT, "patternAssets" VARCHAR(255), "user" VARCHAR(255),
  "employeeId" INTEGER REFERENCES "Employees" ("id") ON DELETE SET NULL ON UPDATE CASCADE
);
CREATE TABLE "ControllerMemories" (
  "id" :id, "memoryFrom" INTEGER NOT NULL, "memoryTo" INTEGER NOT NULL, "updateTime" INTEGER NOT NULL,
  "configIdentifier" JSON NOT NULL, "identifierId" INTEGER,
  "controllerId" INTEGER NOT NULL REFERENCES "Controllers" ("id") ON DELETE CASCADE ON UPDATE CASCADE
);
CREATE INDEX "controller_memories_controller_id" ON "ControllerMemories" ("controllerId");
CREATE TABLE "ControllerActions" (
  "id" :id, "accessType" JSON NOT NULL, "statusFlags" JSON NOT NULL,
  "createdAt" TIMESTAMPTZ NOT NULL DEFAULT CURRENT_TIMESTAMP, "identifierId" INTEGER NOT NULL,
  "controllerId" INTEGER NOT NULL REFERENCES "Controllers" ("id") ON DELETE CASCADE ON UPDATE CASCADE
);
CREATE TABLE "ControllerEvents" (
  "id" :id, "code" VARCHAR(255) NOT NULL, "addrInBank" INTEGER NOT NULL, "type" VARCHAR(255) NOT NULL,
  "type_num" INTEGER NOT NULL, "flags" INTEGER, "time" INTEGER NOT NULL, "direction" INTEGER,
  "gmtOffsetId" INTEGER, "utcTimeZoneId" INTEGER,
  "controller_id" INTEGER NOT NULL REFERENCES "Controllers" ("id") ON DELETE CASCADE ON UPDATE CASCADE,
  "createdAt" TIMESTAMPTZ NOT NULL, "updatedAt" TIMESTAMPTZ NOT NULL
);
CREATE TABLE "AccessGateWayEvents" (
  "id" :id, "number" BIGINT NOT NULL, "direction" INTEGER NOT NULL, "type" INTEGER NOT NULL, "time" INTEGER,
  "cntrlId" INTEGER REFERENCES "Controllers" ("id") ON DELETE SET NULL ON UPDATE CASCADE,
  "employeeId" INTEGER REFERENCES "Employees" ("id") ON DELETE SET NULL ON UPDATE CASCADE,
  "passPointId" INTEGER REFERENCES "PassPoints" ("id") ON DELETE SET NULL ON UPDATE CASCADE,
  "entityId" INTEGER REFERENCES "Entities" ("id") ON DELETE SET NULL ON UPDATE CASCADE,
  "identId" INTEGER REFERENCES "Identifiers" ("id") ON DELETE SET NULL ON UPDATE CASCADE,
  "utcTimeZoneId" INTEGER, "createdAt" TIMESTAMPTZ NOT NULL, "updatedAt" TIMESTAMPTZ NOT NULL
);
CREATE TABLE "Users" (
  "id" :id, "login" VARCHAR(255) NOT NULL UNIQUE, "password" VARCHAR(255) NOT NULL, "fullName" VARCHAR(255),
  "shortName" VARCHAR(255), "imgDist" VARCHAR(255), "bio" TEXT, "email" VARCHAR(255), "role" VARCHAR(255),
  "lang" VARCHAR(255), "lastAuthorization" INTEGER, "deletedDate" INTEGER, "state" INTEGER NOT NULL DEFAULT 0,
  "createdAt" TIMESTAMPTZ NOT NULL, "updatedAt" TIMESTAMPTZ NOT NULL
);
CREATE TABLE "SystemSettings" (
  "id" :id, "dataType" VARCHAR(255) NOT NULL, "name" VARCHAR(255) NOT NULL, "value" VARCHAR(255) NOT NULL,
  "groupId" INTEGER, "createdAt" TIMESTAMPTZ NOT NULL, "updatedAt" TIMESTAMPTZ NOT NULL
);
CREATE TABLE "SysLogEvents" (
  "id" :id, "time" BIGINT, "module" VARCHAR(255), "subModule" VARCHAR(255), "facility" VARCHAR(255),
  "user" VARCHAR(255), "messageKey" VARCHAR(255), "message" VARCHAR(255), "ip" VARCHAR(255), "dataToPattern" TEXT
);

INSERT INTO "Converters" VALUES
  (1, 'Gate', NULL, 'ACTIVE', '10.0.0.5', 11000, 'TCP', NULL, '100', '1.0', 'ADVANCED', 'CREATED', :now, :now);
INSERT INTO "Entities" VALUES
  (1, 'Yard', NULL, NULL, false, NULL, 1, NULL, :now, :now), (2, 'Office', NULL, NULL, true, NULL, 1, 1, :now, :now);
INSERT INTO "Controllers" VALUES
  (1, 2, 'MATRIX', 'Door', NULL, 'ACTIVE', false, '40001', 4, 4, 4, 0, 0, 0, 18, false, 1, 2, :now, :now),
  (2, 3, 'MATRIX', 'Gate', NULL, 'ACTIVE', true, '40002', 4, 4, 4, 0, 0, 0, 18, false, 1, NULL, :now, :now);
INSERT INTO "PassPoints" VALUES (1, 'Front door', true, 1, 2, 1, :now, :now);
INSERT INTO "Departments" VALUES (1, 'Sales', NULL, 'allow', 0, :now, :now);
INSERT INTO "Employees" VALUES
  (1, 'Anna Smith', 'Anna S.', 0, 1000, '', '17', NULL, NULL, NULL, 'ever', false, false, 1, :now, :now);
INSERT INTO "Identifiers" VALUES
  (1, '0000001A2B3C', NULL, 5, 6, 1000, 2000, 1, NULL, false, false, 1, 2, :now, :now),
  (2, '0000004D5E6F', NULL, 5, 6, 1000, 2000, 1, NULL, false, false, NULL, 2, :now, :now);
INSERT INTO "IdentifierLogs" VALUES (1, 'IDENTIFIER_ADD_OK', 1791849600000, '{}', 'root', 1, 1);
INSERT INTO "EmployeeLogs" VALUES (1, 'EMPLOYEE_ADD_OK', 1791849600000, '{}', 'root', 1);
INSERT INTO "ControllerMemories" VALUES (1, 0, 7, 1000, '{}', 1, 1), (2, 8, 15, 1000, '{}', 2, 1);
INSERT INTO "ControllerActions" VALUES (1, '{}', '{}', :now, 1, 2);
INSERT INTO "ControllerEvents" VALUES
  (1, '0000001A2B3C', 16, 'EVENT_ENTER_SUCCESS', 8, 0, 1000, 0, 18, NULL, 1, :now, :now);
INSERT INTO "AccessGateWayEvents" VALUES (1, 1715004, 0, 8, 1000, 1, 1, 1, 2, 1, NULL, :now, :now);
INSERT INTO "Users" VALUES
  (1, 'root', 'hash', '', '', '', NULL, NULL, 'administrator', 'en', NULL, NULL, 1, :now, :now),
  (2, 'anna', 'hash', NULL, NULL, NULL, NULL, NULL, 'security', 'en', NULL, NULL, 1, :now, :now);
INSERT INTO "SystemSettings" VALUES (1, 'string', 'backup_system_schedule', '0 1 * * *', 0, :now, :now);
INSERT INTO "SysLogEvents" VALUES (1, 1791849600000, 'APP', 'INIT', 'INFO', 'core', 'APP_INIT', 'up', '', NULL);
