/** Where the computer is. Node keeps the zone that it has begun with; told another one for a moment, it looks again. */
export function zoneNow(environment: NodeJS.ProcessEnv = process.env): string {
  // One that the person has set for the program stays.
  if (environment.TZ === undefined) {
    environment.TZ = 'UTC'
    delete environment.TZ
  }
  return new Intl.DateTimeFormat().resolvedOptions().timeZone
}
