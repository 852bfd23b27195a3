/** The version that host and Engine say they are. They speak to each other only within 0.10. */
export const version = '0.10.5'
