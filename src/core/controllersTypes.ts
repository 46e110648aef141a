/** The operator's switch of a controller, stored with it. */
export const ControllerStates = { ACTIVE: "ACTIVE", DISACTIVE: "DISACTIVE" } as const;

export type ControllerStates = keyof typeof ControllerStates;
