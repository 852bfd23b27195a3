/** The display on which the person sees the application, where that is one of the X Window System. */
import { readFileSync } from 'node:fs'
import { connect } from 'node:net'
import { homedir, hostname } from 'node:os'
import { join } from 'node:path'
import { type Display, openDisplay } from '#core/x11/display.ts'
import type { Environment } from './programs.ts'

/** Null where there is none, or it doesn't let us in. */
export async function personsDisplay(
  environment: Environment,
  system: string = process.platform,
): Promise<Display | null> {
  if (system !== 'linux' || !environment.DISPLAY) return null
  return openDisplay({
    name: environment.DISPLAY,
    // It keeps no process alive by itself.
    connect: (place) => connect(place).unref(),
    cookies: readCookies(environment),
    host: hostname(),
  }).catch(() => null)
}

function readCookies({ XAUTHORITY, HOME = homedir() }: Environment) {
  try {
    return readFileSync(XAUTHORITY || join(HOME, '.Xauthority'))
  } catch {
    return null
  }
}
