/**
 * The time zone of the computer, by its name. A Node process keeps the one that it has begun with; told another one for a
 * moment, it looks again. `environment` has to be the process's own.
 */
export function zoneNow(environment: Record<string, string | undefined>): string {
  // One that the person has set for the program stays.
  if (environment.TZ === undefined) {
    environment.TZ = 'UTC'
    delete environment.TZ
  }
  return new Intl.DateTimeFormat().resolvedOptions().timeZone
}
