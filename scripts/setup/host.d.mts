/** Variables with which the host's memory stays small. */
export const hostMemory: Record<string, string>
