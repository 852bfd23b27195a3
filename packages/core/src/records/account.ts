/** The person's account: signing in, and the two records of the platform that the host reads itself. */
import { z } from '#core/schema.ts'
import { text } from './fields.ts'

export const SignInRequest = z.strictObject({ hint: text(0, 64).optional(), invite: text(0, 256).optional() })
export type SignInRequest = z.infer<typeof SignInRequest>

const Moment = z.iso.datetime({ offset: true })

/** Says whether an answer is an export. What is saved is the answer itself, with all its sections in their order. */
export const UserDataExport = z.looseObject({
  export: z.looseObject({
    manifest: z.looseObject({ format: z.literal('ridavuz.user-data-export'), version: z.literal(1) }),
    profile: z.looseObject({ id: z.string().min(1) }),
    exportedAt: Moment,
  }),
})
export type UserDataExport = z.infer<typeof UserDataExport>

export const AccountDeletion = z.looseObject({
  userId: z.string().min(1),
  status: z.enum(['not_scheduled', 'scheduled', 'canceled', 'executing', 'completed', 'failed']),
  hardDeleteAt: Moment.nullable().optional(),
  /** Why a deletion that runs has to wait. */
  blockerCode: z.string().trim().min(1).optional().catch(undefined),
})
export type AccountDeletion = z.infer<typeof AccountDeletion>
