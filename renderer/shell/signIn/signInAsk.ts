import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'

/** Asks somebody to sign in before what needs an account. */
export const SignInAskPopover = lazyPart(async () => (await import('./SignInAsk.tsx')).SignInAsk)
