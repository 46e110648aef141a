/** The six roles. An account stores the text of its role. */
export const UserRole = Object.freeze({
  ADMIN: "administrator",
  SECURITY: "security",
  ACCOUNTANT: "accountant",
  ACCOUNTANT_REPORTS: "accountantReports",
  HR_MANAGER: "hrManager",
  HEAD_OF_DEPARTMENTS: "headOfDepartments",
});

export type UserRole = (typeof UserRole)[keyof typeof UserRole];
