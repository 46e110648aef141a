import { compare, genSalt, hash } from "bcryptjs";

const SALT_WORK_FACTOR = 6;

/** Version 2a, which every installation reads; the library alone would write 2b. */
export async function hashPassword(password: string): Promise<string> {
  const salt = await genSalt(SALT_WORK_FACTOR);
  return hash(password, salt.replace("$2b$", "$2a$"));
}

export const passwordMatches = compare;
