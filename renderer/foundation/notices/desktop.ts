/** What reaches the person outside the window: notices of the system, and the number on the application's icon. */
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import type { HostApi, NotifyApi, PageGlobals } from '#core/bridge/hostApi.ts'
import type { DesktopNotice } from '#core/records/application.ts'
import { readPref, writePref } from '#renderer/foundation/kept/prefs.ts'

/** A notice that can't be shown is nothing to trouble anybody with. */
function tell(say: (service: Partial<NotifyApi>) => Promise<unknown> | undefined): void {
  const service = (globalThis as Partial<PageGlobals>).ridavuzNotify
  if (service) say(service)?.catch(() => {})
}

export const notifyDesktop = (notice: DesktopNotice): void => tell((service) => service.notify?.(notice))
/** Takes back what any window has told under this key. */
export const settleNotice = (key: string): void => tell((service) => service.over?.(key))
/** The host tells nothing of a conversation that the person is looking at. */
export const reportActiveThread = (id: string | null): void => tell((service) => service.setActiveThread?.(id))
/** Of this window; the host adds them up. */
export const reportBadgeCount = (waiting: number): void => tell((service) => service.setBadge?.(waiting))

// Finished, but not seen -------------------------------------------------------------------------------------------------

const finished = createStore<{ unseen: ReadonlySet<string> }>(() => ({ unseen: new Set() }))

/** Those of all others are forgotten. */
export const keepFinished = (keeps: (id: string) => boolean): void =>
  finished.setState((state) => {
    const unseen = new Set([...state.unseen].filter(keeps))
    return unseen.size === state.unseen.size ? state : { unseen }
  })

export const markFinishedUnseen = (id: string): void =>
  finished.setState((state) => (state.unseen.has(id) ? state : { unseen: new Set([...state.unseen, id]) }))
export const markFinishedSeen = (id: string): void => keepFinished((other) => other !== id)
export const useUnseenFinished = (): ReadonlySet<string> => useStore(finished, ({ unseen }) => unseen)

// Whether that makes a sound ---------------------------------------------------------------------------------------------

const olderChoice = () => readPref('notify.ready_sound') === '1'

/** The host has this choice. Once the pages kept it themselves: then it takes that over. */
export async function wantsReadySound(api: Partial<Pick<HostApi, 'notificationPrefs'>>): Promise<boolean> {
  if (!api.notificationPrefs) return olderChoice()
  let prefs = await api.notificationPrefs.get()
  if (olderChoice() && readPref('notify.ready_sound.migrated') !== '1') {
    if (!prefs.finishedSound) prefs = await api.notificationPrefs.set({ finishedSound: true })
    writePref('notify.ready_sound.migrated', '1')
    writePref('notify.ready_sound', null)
  }
  return prefs.finishedSound
}
