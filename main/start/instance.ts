/** Sees to it that one instance runs for each data folder, and says so when that one can't be found. */
import { connect } from 'node:net'
import type { Clock } from '#core/clock.ts'
import type { Shell } from '#desktop/shell.ts'
import type { HostTexts } from '#main/texts/texts.ts'
import { type LockNeeds, readSingletonLock, removeSingletonLock, singletonLockState } from './lock.ts'
import type { ShowStartupDialog } from './question.ts'

export interface InstanceNeeds extends LockNeeds {
  shell: { app: Pick<Shell['app'], 'claimSingleInstance'> }
  clock: Clock
  userData: string
  texts: Pick<HostTexts, 'hostTranslate'>
  showStartupDialog: ShowStartupDialog
  system?: NodeJS.Platform
}

/** Answers whether this instance may run. When it may not, the one that runs has heard what this start was for. */
export async function acquireSingleInstance(needs: InstanceNeeds): Promise<boolean> {
  const { shell, userData, texts, system } = needs
  const lock = readSingletonLock(userData, system)
  const state = await singletonLockState(lock, needs)
  if (lock && state === 'away') {
    const host = lock.host.replace(/[^\w.-]/g, '').slice(0, 64)
    const answer = await needs.showStartupDialog({
      message: texts.hostTranslate('startup.away', { host }),
      detail: texts.hostTranslate('startup.away_detail'),
      buttons: [texts.hostTranslate('startup.open_here'), texts.hostTranslate('startup.quit')],
    })
    if (answer !== 0) return false
  }
  if (lock && state !== 'held') removeSingletonLock(userData, lock)
  if ((await shell.app.claimSingleInstance()) === 'granted') return true
  return explainLockRefused(needs)
}

/** Says something only when nobody took over what this start was for. */
async function explainLockRefused({ userData, system = process.platform, texts, clock, ...needs }: InstanceNeeds) {
  if (system === 'win32') return false
  const socket = readSingletonLock(userData, system)?.socket
  if (socket && (await socketAnswers(socket, clock))) return false
  await needs.showStartupDialog({
    message: texts.hostTranslate('startup.not_opened'),
    detail: texts.hostTranslate('startup.not_opened_detail'),
    buttons: [texts.hostTranslate('startup.quit')],
  })
  return false
}

const socketAnswers = (path: string, clock: Clock) =>
  new Promise<boolean>((done) => {
    const visitor = connect(path)
    const end = (answers: boolean) => {
      cancel()
      visitor.destroy()
      done(answers)
    }
    const cancel = clock.after(1000, () => end(false))
    visitor.on('connect', () => end(true))
    visitor.on('error', () => end(false))
  })
