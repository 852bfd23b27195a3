/** Whether a call with the Vuzez was asked for. Its code is fetched only then. */
import { createStore } from 'zustand/vanilla'
import type { Off } from '#core/signal.ts'

const isOpen = createStore(() => false)

export const openVoiceLauncher = (): void => isOpen.setState(true, true)
export const closeVoiceLauncher = (): void => isOpen.setState(false, true)
export const isVoiceLauncherOpen = isOpen.getState
export const subscribeVoiceLauncher = (listener: () => void): Off => isOpen.subscribe(listener)
