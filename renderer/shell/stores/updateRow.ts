/** The phase and version of an update that the person has put off in this window's row, as "phase:version". */
import { createStore } from 'zustand/vanilla'
import { hookOf } from './hook.ts'

const store = createStore(() => ({ later: '' }))

export const useUpdatePutOff = hookOf(store)
export const putUpdateOff = (later: string): void => store.setState({ later })

/** Whoever asks for updates wants to see them. */
export const showUpdateAgain = (): void => putUpdateOff('')
