/** The pages that a person sees in their browser while they sign in. */
import { type OpenRoute, text } from '#platform/http/route.ts'
import type { People, Person } from '#platform/account/people.ts'
import type { Attempt, Attempts } from './attempts.ts'
import { message, page, quoted } from './frame.ts'

/**
 * The keys are the three platforms that an announced attempt can have, so the lookup on the
 * consent page finds a name for each.
 */
const systems = { macos: 'macOS', windows: 'Windows', linux: 'Linux' }

/** What people are asked into by others, and answer here. */
export interface Invitations {
  /**
   * What is still open for this person. `by` may be null, and the page then leaves it out.
   */
  of(person: Person): { id: string; into: string; as: string; by: string | null }[]
  /** Of an id that it doesn't know it makes nothing. */
  answer(id: string, person: Person, joins: boolean): void
}

export interface SignInPagesNeeds {
  people: People
  attempts: Attempts
  invitations: readonly Invitations[]
}

/**
 * The attempt's id, state and nonce stay in the query. The forms name no action, so they post to
 * the address they came from, and each request finds its attempt anew.
 */
export function signInPages({ people, attempts, invitations }: SignInPagesNeeds): OpenRoute[] {
  // A parameter that is missing comes out as null, which equals no stored state or nonce, so such
  // a request finds nothing.
  const find = (given: URLSearchParams) =>
    attempts.find({ attemptId: given.get('attempt'), state: given.get('state'), nonce: given.get('nonce') })

  return [
    {
      open: true,
      method: 'GET',
      path: '/desktop/authorize',
      handle({ query }) {
        const attempt = find(query)
        return attempt ? page('Sign in to Ridavuz', consent(attempt, people.all())) : gone()
      },
    },
    {
      open: true,
      method: 'POST',
      path: '/desktop/authorize',
      handle({ query, body }) {
        const attempt = find(query)
        if (!attempt) return gone()
        // This comes before anybody is looked up, because the form that refuses carries neither a
        // name nor a person.
        if (body.answer === 'no') {
          attempts.refuse(attempt)
          return page('Not signed in', message('Not signed in', 'Nothing was shared. You can close this tab.'))
        }
        const name = text(body.name, 80)
        const person = name === undefined ? people.find(String(body.person)) : people.named(name)
        // The attempt goes on waiting, so the person can choose again on the same page.
        if (!person) return page('Sign in to Ridavuz', consent(attempt, people.all()))
        // The posted id doesn't say which kind it belongs to, so each kind is offered it and has
        // to ignore one it doesn't know. The answer is given before the open invitations are
        // gathered below.
        for (const kind of invitations) {
          if (typeof body.join === 'string') kind.answer(body.join, person, true)
          if (typeof body.decline === 'string') kind.answer(body.decline, person, false)
        }
        const open = invitations.flatMap((kind) => kind.of(person))
        // With two invitations open, choosing an account shows both, and answering one shows the
        // other. Answering that one, or "Not now" at any point, goes on to the redirect.
        if (open.length > 0 && body.answer !== 'later') return page('Invitations', questions(person, open))
        // With 303 the browser follows by GET, carrying the code to the application's loopback
        // address. Agreeing again makes a new code, and the earlier one no longer fits.
        return { status: 303, headers: { location: attempts.agree(attempt, person) }, body: '' }
      },
    },
  ]
}

/**
 * The page inserts its content as it is, so whatever the application or people supplied must go
 * through `quoted`. A button sends its own form's fields alone, which tells the three answers
 * apart.
 */
const consent = ({ deviceName, platform }: Attempt, people: Person[]) => `
      <h1>Sign in to Ridavuz</h1>
      <p>The Ridavuz app on <strong>${quoted(deviceName)}</strong> (${systems[platform]}) asks who you are.</p>
      <form method="post" class="raised" aria-label="Choose an account">
        <ul>${people
          .map(
            ({ id, name, email }, at) => `
          <li><button name="person" value="${quoted(id)}"${at === 0 ? ' autofocus' : ''}>
            <span class="avatar" aria-hidden="true">${quoted(initials(name))}</span>
            <span class="who"><span class="cut">${quoted(name)}</span> <small class="cut">${quoted(email)}</small></span>
            <svg class="icon" viewBox="0 0 24 24" aria-hidden="true"><path d="m9 18 6-6-6-6"/></svg>
          </button></li>`,
          )
          .join('')}
        </ul>
      </form>
      <form method="post" class="other">
        <label for="name">Somebody else</label>
        <div>
          <input id="name" name="name" required maxlength="80" autocomplete="name" placeholder="Your name">
          <button class="button">Continue</button>
        </div>
      </form>
      <form method="post"><button name="answer" value="no" class="button" data-variant="ghost">Don’t sign in</button></form>
      <footer>This account service runs on this computer, for development. It knows no passwords.</footer>`

/**
 * The hidden field carries the chosen account from one post to the next, since nothing on the
 * attempt records it before the person agrees. With `as` "editor" and `by` "Ada" the small line
 * reads "As editor · Ada", without `by` just "As editor".
 */
const questions = ({ id, name }: Person, invitations: ReturnType<Invitations['of']>) => `
      <h1>You are invited</h1>
      <p>Before you go on as <strong>${quoted(name)}</strong>:</p>
      <form method="post" class="raised" aria-label="Invitations">
        <input type="hidden" name="person" value="${quoted(id)}">
        <ul>${invitations
          .map(
            ({ id, into, as, by }) => `
          <li class="invitation">
            <span class="who"><span class="cut">${quoted(into)}</span> <small class="cut">${quoted([`As ${as}`, by].filter(Boolean).join(' · '))}</small></span>
            <button name="decline" value="${quoted(id)}" class="button" data-variant="ghost" aria-label="Decline ${quoted(into)}">Decline</button>
            <button name="join" value="${quoted(id)}" class="button" aria-label="Join ${quoted(into)}">Join</button>
          </li>`,
          )
          .join('')}
        </ul>
        <button name="answer" value="later" class="button" data-variant="ghost">Not now</button>
      </form>`

/**
 * The status stands after the spread, so that it replaces the one that `page` brings along.
 */
const gone = () => ({
  ...page(
    'Ridavuz',
    message('This sign-in is over', 'It took too long, or it was cancelled. Start again from the Ridavuz app.'),
  ),
  status: 404,
})

/**
 * Takes the first letter or digit of a word in any script, skipping signs before it: "ada (bo)
 * king" gives a, b and k, of which the first two become "AB".
 */
const initials = (name: string) =>
  name
    .split(/\s+/)
    .map((word) => /[\p{L}\p{N}]/u.exec(word)?.[0] ?? '')
    .slice(0, 2)
    .join('')
    .toUpperCase()
