import type { ReactNode } from 'react'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { useWordsAsk } from './signOut.ts'

const SignOutAsk = lazyPart(async () => (await import('./SignOutAsk.tsx')).SignOutAsk)

/** Stands where a window shows its dialogs. */
export const SignOutHost = (): ReactNode => useWordsAsk() && <SignOutAsk />
