/** What the code host lets an environment have: all that is its owner's. */
import { notFound, ok, type Route, text } from '#platform/http/route.ts'
import type { Repositories } from './repositories.ts'

export function codeHostRoutes({ repositories }: { repositories: Repositories }): Route[] {
  // A person's repositories are one installation, so that whatever is theirs is bound by itself.
  return [
    {
      method: 'GET',
      path: '/api/integrations/github/bindings',
      async handle({ person }) {
        const all = await repositories.of(person)
        return ok({ bindings: all.map((repo) => ({ repo, installationId: person.id, account: person.id })) })
      },
    },
    {
      method: 'POST',
      path: '/api/integrations/github/bindings',
      handle({ person, body }) {
        const repo = repositories.find(text(body.repo) ?? '', person)
        if (!repo || body.installationId !== person.id) return notFound
        return ok({ binding: { repo, installationId: person.id, account: person.id } })
      },
    },
    {
      method: 'GET',
      path: '/api/integrations/github/installations/repositories',
      async handle({ person, query }) {
        if (query.get('installationId') !== person.id) return notFound
        return ok({ repositories: (await repositories.of(person)).map((fullName) => ({ fullName })) })
      },
    },
  ]
}
