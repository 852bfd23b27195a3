/**
 * What people do in projects that no page does: `npm run platform -- KIND --project NAME …`, as long as they do it on this
 * computer.
 */
import { readEmail } from '#platform/account/invites.ts'
import type { People, Person } from '#platform/account/people.ts'
import { type Answer, notFound, ok, type OpenRoute, problem, text } from '#platform/http/route.ts'
import type { Store } from '#platform/store/store.ts'
import { addChatLink, channels } from './chats.ts'
import type { Programs } from './programs.ts'
import type { Project, Projects } from './projects.ts'
import { addMessage, agentOfAll, findRoot } from './rooms.ts'

export interface ProjectCommandsNeeds {
  store: Store
  people: People
  projects: Projects
  programs: Programs
}

const longestText = 100_000
const isWithin = (number: number, most: number) => Number.isInteger(number) && number >= 0 && number <= most

/**
 * Each command takes the project by name and acts for one person. The handler finds both before
 * `act` runs, so the commands below can count on a person with a role in the project.
 */
export function projectCommands({ store, people, projects, programs }: ProjectCommandsNeeds): OpenRoute[] {
  /** `by` names who does it; without one it is the project's owner. */
  const command = (kind: string, act: (body: Record<string, unknown>, project: Project, by: Person) => Answer) => ({
    ...({ open: true, isEntry: true, method: 'POST' } as const),
    path: `/api/dev/${kind}`,
    handle({ body }: { body: Record<string, unknown> }) {
      const project = projects.named(text(body.project) ?? '')
      if (!project) return notFound
      const by = body.by === undefined ? projects.ownerOf(project.id) : people.named(text(body.by, 80) ?? '')
      // A person who isn't found, or has no role in the project, gets the same answer as a project
      // that doesn't exist.
      return projects.roleOf(project.id, by) ? act(body, project, by) : notFound
    },
  })

  return [
    command('messages', (body, { id }, by) => {
      const said = text(body.text, longestText)
      // Null starts a new thread, while undefined means that a thread was named but not found,
      // which is refused below.
      const root = body.thread === undefined ? null : findRoot(store, id, body.thread)?.id
      const conversation = text(body.session) ?? null
      const isOwn = projects.conversationsOf(id, by).some((one) => one.id === conversation)
      if (root === undefined || (conversation !== null && !isOwn)) return notFound
      if (said === undefined) return problem(422, 'text_missing')
      // With a session the message is the agent's, and `by` is merely the person whose
      // conversation it is. Without one `by` speaks.
      const speaker = conversation ? agentOfAll : by
      return ok({ id: addMessage(store, id, speaker, { body: said, root, conversation, at: projects.now() }) })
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
    // Made with its prompt, and later turned on and off by its name. Mondays are 1, and hours those of the world's time.
    command('programs', (body, { id }) => {
      const name = text(body.name, 80)
      const status = body.status ?? 'enabled'
      // `draft` is refused here, although a program can have that status.
      if (!name || (status !== 'enabled' && status !== 'paused')) return problem(422, 'name_or_status_missing')
      // A name already planned in this project turns the command into a switch: prompt, days and
      // hour are ignored, and a missing status means enabled. `setState` moves `since` to now, so
      // times that passed while it was paused are not made up for.
      const known = programs.of(id).find((one) => one.name === name)
      if (known) return programs.setState(id, known.id, status) ? ok({ id: known.id }) : notFound
      const prompt = text(body.prompt, longestText)
      // Duplicates are dropped, so `1,1,3` gives [1, 3]. `shown` takes seven entries to mean every
      // day, which holds just when they differ.
      const days = [
        ...new Set(
          String(body.days ?? '0,1,2,3,4,5,6')
            .split(',')
            .map(Number),
        ),
      ]
      const hour = Number(body.hour ?? 7)
      // What is no number becomes NaN and fails here, as does day 7 or hour 24. The check matters
      // beyond this answer: `nextRun` steps day by day until it meets one in the list, and would
      // not end if none could be met.
      const isPlanned = days.every((day) => isWithin(day, 6)) && isWithin(hour, 23)
      if (!prompt || !isPlanned) return problem(422, 'prompt_days_or_hour_missing')
      return ok({ id: programs.add(id, { name, prompt, days, hour }, status) })
    }),
    command('project-invitations', (body, { id }, by) => {
      const email = readEmail(body.email)
      return email ? ok({ id: projects.invites.add(id, email, 'member', by).id }) : problem(422, 'email_missing')
    }),
  ]
}
