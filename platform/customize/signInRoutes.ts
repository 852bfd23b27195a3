/**
 * Signing an account in to an app. The person says yes twice: to the service, which then sends their browser here, and here to
 * the account that it is for. Nobody else can have them sign in to an account that isn't theirs.
 */
import type { People } from '#platform/account/people.ts'
import { notFound, ok, type OpenRoute, problem, type Route } from '#platform/http/route.ts'
import { message, page, quoted } from '#platform/signIn/frame.ts'
import type { App } from './apps.ts'
import type { Connections, ConnectionsNeeds } from './connections.ts'
import { forbidden, installationsPath } from './connectorRoutes.ts'
import { returnPath, type SignIns } from './signIns.ts'

export interface SignInRoutesNeeds extends Pick<ConnectionsNeeds, 'apps' | 'mayConnect' | 'log'> {
  people: Pick<People, 'find'>
  connections: Connections
  signIns: SignIns
}

/**
 * The same page whether the attempt is unknown, used up, or its connection may be used no more, so
 * it doesn't tell which.
 */
const over = () => ({
  ...page('Ridavuz', message('This sign-in is over', 'It took too long, or it is done. Go back to the Ridavuz app.')),
  status: 404,
})
const refused = () => page('Not connected', message('Not connected', 'You can close this tab and go back to Ridavuz.'))

export function signInRoutes(needs: SignInRoutesNeeds): (Route | OpenRoute)[] {
  const { people, apps, connections, signIns, mayConnect, log } = needs

  /** Null once the connection has gone, or may be used no more. */
  function find(answer: URLSearchParams) {
    // Nobody is signed in on these open routes, so the person is taken from the attempt that
    // `state` names, and the connection is loaded as theirs. A gap at any step leads to null.
    // Permission is asked for again, because it may have changed since the start.
    const attempt = signIns.find(answer.get('state'))
    const person = attempt && people.find(attempt.person)
    const connection = person && connections.load(person, attempt.connection)
    const app = apps.find(({ id }) => id === connection?.connectorId)
    return person && connection && app && mayConnect(person, app.id) ? { person, connection, app } : null
  }

  // The cause goes to the log; the person reads a plain sentence without it.
  const failed = (error: unknown, { id }: App) => {
    log(`${id}: ${error instanceof Error ? error.message : error}`)
  }

  return [
    {
      method: 'POST',
      path: `${installationsPath}/{id}/oauth/start`,
      handle({ person, params: { id = '' } }) {
        const connection = connections.load(person, id)
        const app = apps.find((one) => one.id === connection?.connectorId)
        // An app without a sign-in gets the same answer as an installation that isn't found for
        // this person.
        if (!connection || !app?.oauth) return notFound
        if (!mayConnect(person, app.id)) return forbidden
        return signIns.start({ connection: id, person: person.id, url: app.manifest.server!.url }).then(
          (started) => ok({ ...started, provider: app.oauth }),
          (error) => {
            failed(error, app)
            return problem(502, 'sign_in_unavailable')
          },
        )
      },
    },
    {
      open: true,
      method: 'GET',
      path: returnPath,
      // Opening the page with a code changes nothing yet: it shows the question, and the exchange
      // waits for the form. Without a code the service brought no consent, so the attempt is given
      // up.
      handle({ query }) {
        const found = find(query)
        if (!found) return over()
        if (query.get('code')) return page(`Connect ${found.app.label}`, question(found))
        signIns.giveUp(query.get('state'))
        return refused()
      },
    },
    {
      open: true,
      method: 'POST',
      path: returnPath,
      // The form names no address, so the browser sends it to the one that the page has, with
      // `state` and `code` still in the query. That is why `finish` can work from `query`.
      async handle({ query, body }) {
        const found = find(query)
        if (!found) return over()
        const { person, connection, app } = found
        // Anything but an exact 'yes' counts as no, a missing answer included.
        if (body.answer !== 'yes') {
          signIns.giveUp(query.get('state'))
          return refused()
        }
        try {
          // Has to come before the test of the connection, which needs what the sign-in brings.
          await signIns.finish(query)
        } catch (error) {
          failed(error, app)
          const why = `${quoted(app.label)} didn’t accept the sign-in. Try again from the Ridavuz app.`
          return page('Not connected', message('Not connected', why))
        }
        const tested = await connections.test(person, connection, app)
        // The sign-in stands even if the test fails, so the page asks for another test and not for
        // another sign-in.
        if (tested?.status !== 'verified') {
          const why = `${quoted(app.label)} doesn’t answer yet. Test the connection again in the Ridavuz app.`
          return page('Signed in', message('Signed in', why))
        }
        const done = `Agents can use ${quoted(app.label)} in your cloud sessions. You can close this tab and go back to Ridavuz.`
        return page('Connected', message('Connected', done))
      },
    },
  ]
}

/**
 * Shows name and email, so that the person can tell whose account this is for. They and the label
 * go through `quoted`, as they are put into HTML.
 */
const question = ({ person, app }: NonNullable<{ person: { name: string; email: string }; app: App }>) => `
      <h1>Connect ${quoted(app.label)}?</h1>
      <p>Agents of <strong>${quoted(person.name)}</strong> (${quoted(person.email)}) will be able to use it. Go on only if that is you.</p>
      <form method="post" class="answers">
        <button name="answer" value="yes" class="button" autofocus>Connect</button>
        <button name="answer" value="no" class="button" data-variant="ghost">Don’t connect</button>
      </form>`
