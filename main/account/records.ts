/** What Engine and platform say about an account. Members that nobody here reads pass through unseen. */
import { z } from '#core/schema.ts'
import { text } from '#core/records/fields.ts'

export const AccountStatus = z.object({
  /** The origin of the platform that the Engine serves. */
  apiBase: text(0, 2048),
  profile: text(1, 256),
  /**
   * `offline_cached`: signed in, but the platform can't be reached. `unknown`: the Engine can't read the account, and
   * nobody can say who is signed in until somebody signs in or out.
   */
  state: z.enum(['signed_out', 'unknown', 'authenticated', 'offline_cached', 'expired', 'revoked']),
  /** Another one after every change of the account; whoever changes it names the one that they know. */
  revision: text(1, 256),
  accountId: text(1, 256).nullish(),
  sessionId: text(1, 256).nullish(),
  displayName: text(0, 512).nullish(),
  organization: text(0, 512).nullish(),
  expiresAt: text(0, 64).nullish(),
  importAllowed: z.boolean(),
})
export type AccountStatus = z.infer<typeof AccountStatus>

/** How a key for the platform looks, wherever it comes from. */
export const bearerShape = /^[\w.~+/=-]{16,65536}$/

export const LeaseAnswer = AccountStatus.extend({ accessToken: z.string().regex(bearerShape).optional() })
export const CancelAnswer = AccountStatus.extend({ cancelled: z.boolean() })
export const ImportAnswer = AccountStatus.extend({ committedRevision: text(1, 256) })

const Token = z.string().regex(/^[\w-]{32,256}$/)
const Moment = text(0, 64).refine((moment) => !Number.isNaN(Date.parse(moment)))

/** What the platform gives for a sign-in. It goes to the Engine as it came, with all that isn't named here. */
export const PlatformAuthBundle = z.looseObject({
  tokenType: z.string().regex(/^bearer$/i),
  accessToken: Token,
  refreshToken: Token,
  session: z.looseObject({ id: text(1, 200), expiresAt: Moment, refreshExpiresAt: Moment }),
  user: z.looseObject({ id: text(1, 256), displayName: text(0, 512).nullish(), email: text(0, 512).nullish() }),
})
export type PlatformAuthBundle = z.infer<typeof PlatformAuthBundle>

/** Whether the Engine can say who is signed in, or that nobody is. */
export const isTold = (status: AccountStatus | null) => status !== null && status.state !== 'unknown'

/** Whether somebody can use the account, with the platform in reach or not. */
export const isSignedIn = ({ state }: AccountStatus) => state === 'authenticated' || state === 'offline_cached'
