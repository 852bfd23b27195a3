/** What the host asks about the person's account. Pages can't: the host alone holds the Engine's token. */
import { type Clock, systemClock } from '#core/clock.ts'
import { type Answer, fields, ok, problem, type Route, text } from '#engine/http/route.ts'
import { type Account, type AccountStatus, createAccount } from './account.ts'
import type { Box } from './box.ts'
import { platformOrigin } from './platform.ts'

export interface AccountPlace {
  environment: Record<string, string | undefined>
  /** In the folder of the store, which all Engines of a person share. */
  folder: string
  box: Box
  log(line: string): void
  clock?: Clock
}

/** Its person is whoever has signed in with this profile, in any Engine. */
export const openAccount = ({ environment, folder, box, log, clock = systemClock }: AccountPlace): Account =>
  createAccount({
    ...{ clock, fetch, box, folder, log },
    profile: (environment.RIDAVUZ_PROFILE || environment.BRELLUM_PROFILE)?.trim() || 'default',
    // Passed as a function, so the settings file is read at each call and not once when the
    // account opens. With || a variable that is set but empty counts as unset, and the next one is
    // taken.
    platform: () => platformOrigin(environment.RIDAVUZ_PLATFORM_FILE || environment.RIDAVUZ_CONFIG_PATH),
  })

/**
 * The routes that change the account hand account.change the revision their caller expects and a
 * function from the old state to the new one. A null in place of a status means that nothing was
 * changed.
 */
export function accountRoutes(account: Account, log: (line: string) => void): Route[] {
  const revisionIn = (body: unknown) => text(fields(body).expectedRevision) ?? ''
  const answer = (status: AccountStatus | null, more: object = {}): Answer =>
    status ? ok({ ...status, ...more }) : problem(409, 'account_changed', 'The account has changed meanwhile.')

  return [
    { method: 'GET', path: '/v1/account/status', often: true, handle: () => ok(account.status()) },
    {
      method: 'POST',
      path: '/v1/account/lease',
      handle: async ({ body }) => ok(await account.lease(text(fields(body).rejectedAccessToken))),
    },
    {
      // A sign-in begins. Whoever began one before can't end it any more.
      method: 'POST',
      path: '/v1/account/claim',
      // Only the mark is set: whoever is signed in stays so until an import replaces them.
      handle: async ({ body }) =>
        answer(await account.change(revisionIn(body), (before) => ({ ...before, claimed: true }))),
    },
    {
      method: 'DELETE',
      path: '/v1/account/claim',
      async handle({ body }) {
        // Set inside the callback, because a null status can't tell a stale revision from a claim
        // that wasn't there. Either way the caller gets the present status and cancelled: false.
        let cancelled = false
        const status = await account.change(revisionIn(body), (before) => {
          cancelled = before.claimed
          return cancelled ? { ...before, claimed: false } : null
        })
        return ok({ ...(status ?? account.status()), cancelled })
      },
    },
    {
      method: 'POST',
      path: '/v1/account/import',
      async handle({ body }) {
        const { auth, replaceExisting } = fields(body)
        // Undefined stands for a failure to keep the keys, which is logged; another empty result
        // means that the answer was unusable. The two checks below rely on that difference.
        const given = await account.receive(auth).catch((error) => {
          log(`The account can’t be kept: ${error.message}`)
          return undefined
        })
        if (given === undefined) return problem(503, 'no_keyring', 'There is no keyring to keep the account in.')
        if (!given) return problem(422, 'invalid_account', 'The platform’s answer can’t be used.')
        let kept = false
        const status = await account.change(revisionIn(body), (before) => {
          // With person a signed in, importing b is turned down unless replaceExisting is exactly
          // true; the text "true" won't do. Importing a again goes through.
          kept = before.account !== null && before.account.id !== given.id && replaceExisting !== true
          return kept ? null : { claimed: false, account: given }
        })
        // Has to come before the next check, or this refusal would be reported as a sign-in that
        // another one overtook.
        if (kept) return problem(409, 'account_exists', 'Somebody else is signed in.')
        if (!status) return problem(409, 'account_import_superseded', 'Another sign-in has come first.')
        return ok({ ...status, committedRevision: status.revision })
      },
    },
    {
      method: 'DELETE',
      path: '/v1/account/session',
      handle: async ({ body }) =>
        answer(await account.change(revisionIn(body), () => ({ claimed: false, account: null }))),
    },
  ]
}
