/**
 * What people do in projects that no page does: `npm run platform -- KIND --project NAME …`, as long as they do it on this
 * computer.
 */
import { readEmail } from '#platform/account/invites.ts'
import type { People, Person } from '#platform/account/people.ts'
import { type Answer, notFound, ok, type OpenRoute, problem, text } from '#platform/http/route.ts'
import type { Store } from '#platform/store/store.ts'
import { addChatLink, channels } from './chats.ts'
import type { Project, Projects } from './projects.ts'
import { addMessage, findRoot } from './rooms.ts'

export interface ProjectCommandsNeeds {
  store: Store
  people: People
  projects: Projects
}

const longestText = 100_000

export function projectCommands({ store, people, projects }: ProjectCommandsNeeds): OpenRoute[] {
  /** `by` names who does it; without one it is the project's owner. */
  const command = (kind: string, act: (body: Record<string, unknown>, project: Project, by: Person) => Answer) => ({
    ...({ open: true, isEntry: true, method: 'POST' } as const),
    path: `/api/dev/${kind}`,
    handle({ body }: { body: Record<string, unknown> }) {
      const project = projects.named(text(body.project) ?? '')
      const owner = project && projects.members(project.id).find(({ role }) => role === 'owner')
      const by = body.by === undefined ? owner && people.find(owner.person) : people.named(text(body.by, 80) ?? '')
      return project && by && projects.roleOf(project.id, by) ? act(body, project, by) : notFound
    },
  })

  return [
    command('messages', (body, { id }, by) => {
      const said = text(body.text, longestText)
      const root = body.thread === undefined ? null : findRoot(store, id, body.thread)?.id
      const conversation = text(body.session) ?? null
      const isOwn = projects.conversationsOf(id, by).some((one) => one.id === conversation)
      if (root === undefined || (conversation !== null && !isOwn)) return notFound
      if (said === undefined) return problem(422, 'text_missing')
      return ok({ id: addMessage(store, id, by, { body: said, root, conversation, at: projects.now() }) })
    }),
    command('chats', (body, { id }, by) => {
      const channel = channels.find((one) => one === body.channel)
      const actorId = text(body.name, 200)
      if (!channel || !actorId) return problem(422, 'channel_and_name_missing')
      return ok({ id: addChatLink(store, by, id, { channel, actorId, workspaceLabel: text(body.workspace) ?? null }) })
    }),
    command('project-files', (body, { id }) => {
      const name = text(body.name)
      const content = text(body.text, longestText)
      if (!name || !content) return problem(422, 'name_and_text_missing')
      return ok({ id: projects.addFile(id, { name, mime: text(body.mime) ?? 'text/plain', content }) })
    }),
    command('project-invitations', (body, { id }, by) => {
      const email = readEmail(body.email)
      return email ? ok({ id: projects.invites.add(id, email, 'member', by).id }) : problem(422, 'email_missing')
    }),
  ]
}
