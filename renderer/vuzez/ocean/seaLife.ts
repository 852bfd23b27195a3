import { createStore } from 'zustand/vanilla'

/** Whether there turned out to be no graphics card that could draw the sea. */
export const seaLife = createStore<{ unavailable: boolean }>(() => ({ unavailable: false }))
