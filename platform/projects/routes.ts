/** Projects as their people see and change them. */
import { type Invite, readEmail } from '#platform/account/invites.ts'
import type { Person } from '#platform/account/people.ts'
import { type Answer, type Asked, notFound, ok, problem, refuse, type Route, text } from '#platform/http/route.ts'
import type { Store } from '#platform/store/store.ts'
import type { Programs } from './programs.ts'
import type { Project, ProjectFields, ProjectNote, ProjectRole, Projects } from './projects.ts'

/**
 * Also the list of what is accepted: `readFields` walks through these names and ignores everything
 * else in the body. The type demands a limit for each field. Lengths are those of JavaScript
 * strings, not bytes.
 */
const most: Record<keyof ProjectFields, number> = {
  name: 80,
  description: 280,
  instructions: 8192,
  defaultRepoProvider: 32,
  defaultRepo: 256,
  defaultBranch: 256,
}
const longestNote = 2000

/** Null when one of them can't be taken. */
function readFields(body: Record<string, unknown>): Partial<ProjectFields> | null {
  const fields: Partial<ProjectFields> = {}
  for (const [name, longest] of Object.entries(most) as [keyof ProjectFields, number][]) {
    const value = body[name]
    // What wasn't sent stays out of the result, so that a PATCH leaves it as it was.
    if (value === undefined) continue
    // Measured before trimming: a name of 79 letters with two spaces after it counts 81 and is
    // refused.
    if (typeof value !== 'string' || value.length > longest) return null
    // Instructions keep their blanks and line breaks exactly as written.
    fields[name] = name === 'instructions' ? value : value.trim()
  }
  // A name of nothing but blanks has become '' by now and spoils the whole request. A name that
  // wasn't sent passes, as a PATCH needs none; the POST route checks for it itself.
  return fields.name === '' ? null : fields
}

export interface ProjectRoutesNeeds {
  store: Store
  projects: Projects
  programs: Programs
}

/**
 * Runs only after the person's role has been found, so it can rely on both `project` and `role`.
 */
export type WithinProject = (asked: Asked, project: Project, role: ProjectRole) => Answer

/** For its people only, or for the owner; everybody else can't tell that there is such a project. */
export const withinProject =
  (projects: Projects) =>
  (act: WithinProject, least: ProjectRole = 'member') =>
  (asked: Asked): Answer => {
    const project = projects.load(asked.params.id!)
    const role = project && projects.roleOf(project.id, asked.person)
    // The same answer for a project that doesn't exist and for one the person isn't in.
    if (!project || !role) return notFound
    // Only a member gets this far, and they already know of the project, so a plain refusal gives
    // nothing away.
    if (least === 'owner' && role !== 'owner') return refuse(403, 'not_allowed', 'Only the owner can do that.')
    return act(asked, project, role)
  }

export function projectRoutes({ store, projects, programs }: ProjectRoutesNeeds): Route[] {
  const within = withinProject(projects)

  // Depends on who looks: threads and last activity come from the viewer's own conversations, so
  // two members can see different numbers for one project.
  const shown = (project: Project, person: Person) => {
    const threads = projects.conversationsOf(project.id, person)
    const role = projects.roleOf(project.id, person)
    // The conversations come newest first, so the first has the latest time. With none, the
    // project's own time stands in.
    const lastActivityAt = threads[0]?.updated_at ?? project.updatedAt
    return { ...project, role, defaultMode: 'chat', defaultRegion: '', threadCount: threads.length, lastActivityAt }
  }
  // `status` and `source` aren't stored; they are the same for each note.
  const shownNote = ({ created_at: createdAt, updated_at: updatedAt, id, kind, content, revision }: ProjectNote) => ({
    ...{ id, kind, content, revision, createdAt, updatedAt, status: 'active', source: 'person' },
  })
  // Gives what `stateOf` makes of the invite, not the stored `status` as it is.
  const shownInvitation = (one: Invite<'member'>) => ({
    ...{ id: one.id, projectId: one.target, status: projects.invites.stateOf(one) },
    ...{ createdAt: one.created_at, expiresAt: one.expires_at },
  })
  // Asks for the project too, so the id of another project's note finds nothing, even for somebody
  // who takes part in both.
  const noteOf = ({ id }: Project, note: string | undefined) =>
    store.get<ProjectNote>('select * from project_notes where id = ? and project = ?', note ?? '', id)
  const notesOf = ({ id }: Project) => projects.notes(id).map(shownNote)
  // The id is the conversation's, and it is what the DELETE route for run summaries expects.
  const answersOf = ({ id }: Project, person: Person) =>
    projects
      .answersOf(id, person)
      .map(({ id, title, answer, updated_at: updatedAt }) => ({ id, title, summary: answer, updatedAt }))

  return [
    {
      method: 'GET',
      path: '/api/projects',
      // Owned projects only. Those shared with the person come from `/api/project-invitations`.
      handle: ({ person }) => ok({ projects: projects.of(person, 'owner').map((one) => shown(one, person)) }),
    },
    {
      method: 'POST',
      path: '/api/projects',
      handle({ person, body }) {
        const fields = readFields(body)
        // Covers both a field that can't be taken, where `fields` is null, and a name that wasn't
        // sent.
        if (!fields?.name) return refuse(422, 'invalid_project', 'Something in it is too long, or has no name.')
        const nothing = {
          description: '',
          instructions: '',
          defaultRepoProvider: '',
          defaultRepo: '',
          defaultBranch: '',
        }
        // The order matters: what was sent replaces the empty values. The name is given once more
        // because its type in `fields` is optional, while `add` demands one.
        return ok({ project: shown(projects.add(person, { ...nothing, ...fields, name: fields.name }), person) })
      },
    },
    {
      method: 'GET',
      path: '/api/projects/{id}',
      handle: within(({ person }, project, role) =>
        ok({
          ...{ role, project: shown(project, person), runs: [], notes: notesOf(project) },
          threads: projects.conversationsOf(project.id, person),
          runSummaries: role === 'owner' ? answersOf(project, person) : [],
        }),
      ),
    },
    {
      method: 'PATCH',
      path: '/api/projects/{id}',
      handle: within(({ body, person }, project) => {
        const fields = readFields(body)
        if (!fields) return refuse(422, 'invalid_project', 'Something in it is too long, or has no name.')
        const { expectedUpdatedAt: known } = body
        // The check is the client's choice: without `expectedUpdatedAt` the change goes through
        // whatever happened before. With it, the string must be exactly the `updatedAt` that the
        // client last got.
        if (known !== undefined && known !== project.updatedAt) {
          return refuse(409, 'project_changed', 'Somebody has changed the project meanwhile.')
        }
        return ok({ project: shown(projects.change(project, fields), person) })
      }, 'owner'),
    },
    {
      method: 'DELETE',
      path: '/api/projects/{id}',
      handle: within((_, { id }) => {
        projects.remove(id)
        return ok()
      }, 'owner'),
    },

    // What every conversation is given -----------------------------------------------------------------------------------
    {
      method: 'GET',
      path: '/api/projects/{id}/memory',
      handle: within(({ person }, project) =>
        ok({ notes: notesOf(project), runSummaries: answersOf(project, person) }),
      ),
    },
    {
      method: 'GET',
      path: '/api/projects/{id}/memory/notes',
      handle: within((_, project) => ok({ notes: notesOf(project) })),
    },
    {
      method: 'POST',
      path: '/api/projects/{id}/memory/notes',
      handle: within(({ body }, { id }) => {
        const content = text(body.content, longestNote)
        if (content === undefined) return refuse(422, 'invalid_note', 'The note is empty, or too long.')
        // Whatever isn't 'preference' is stored as a fact, a missing or unknown kind included, and
        // never refused.
        const kind = body.kind === 'preference' ? 'preference' : 'fact'
        return ok({ memory: shownNote(projects.addNote(id, kind, content)), changed: true })
      }),
    },
    {
      method: 'PATCH',
      path: '/api/projects/{id}/memory/notes/{note}',
      handle: within(({ body, params }, project) => {
        const note = noteOf(project, params.note)
        const content = text(body.content, longestNote)
        // Comes before the check of the content, so a wrong id gives 404 even when the text is bad
        // as well.
        if (!note) return notFound
        if (content === undefined) return refuse(422, 'invalid_note', 'The note is empty, or too long.')
        // Compared strictly, so the text '3' doesn't match revision 3. Left out, it isn't checked.
        if (body.expectedRevision !== undefined && body.expectedRevision !== note.revision)
          return refuse(409, 'note_changed', 'Somebody has changed the note meanwhile.')
        // The revision rises even when the text is the same: saving a note at revision 3 unchanged
        // makes it 4, with `changed` false in the answer.
        store.run(
          'update project_notes set content = ?, revision = revision + 1, updated_at = ? where id = ?',
          ...[content, projects.now(), note.id],
        )
        // `note` was read before the update and still holds the old text, which is what makes this
        // comparison work. The note sent back is read afresh.
        return ok({ memory: shownNote(noteOf(project, note.id)!), changed: content !== note.content })
      }),
    },
    {
      method: 'DELETE',
      path: '/api/projects/{id}/memory/notes/{note}',
      handle: within(({ params }, project) => {
        const note = noteOf(project, params.note)
        if (note) store.run('delete from project_notes where id = ?', note.id)
        return note ? ok() : notFound
      }),
    },
    {
      method: 'DELETE',
      path: '/api/projects/{id}/memory/run-summaries/{conversation}',
      handle: within(({ params, person }, { id }) => {
        // Looks only among the person's own answers in this project, so not even the owner can
        // delete what somebody else's conversation has left.
        const own = projects.answersOf(id, person).find((one) => one.id === params.conversation)
        // The conversation is enough here, because the lookup above has already tied it to the
        // project and the person.
        if (own) store.run('delete from project_answers where conversation = ?', own.id)
        return own ? ok() : notFound
      }),
    },
    {
      method: 'GET',
      path: '/api/projects/{id}/files',
      handle: within((_, { id }) =>
        ok({
          files: store.all(
            `select id, name, mime, size, 1 as version, updated_at as updatedAt from project_files
             where project = ? order by n`,
            id,
          ),
        }),
      ),
    },
    {
      method: 'GET',
      path: '/api/projects/{id}/files/{file}/content',
      handle: within(({ params }, { id }) => {
        // The content goes out in base64, just as `addFile` stored it; the client has to decode
        // it.
        const file = store.get<{ name: string; mime: string; contentBase64: string }>(
          'select name, mime, content as contentBase64 from project_files where id = ? and project = ?',
          ...[params.file ?? '', id],
        )
        return file ? ok({ file }) : notFound
      }),
    },
    {
      method: 'GET',
      path: '/api/projects/{id}/programs',
      handle: within((_, { id }) => ok({ programs: programs.of(id).map(programs.shown) }), 'owner'),
    },
    {
      method: 'POST',
      path: '/api/projects/{id}/programs/{program}/state',
      handle: within(({ params, body }, { id }) => {
        // Checked here so that `setState` gets only one of these two words.
        if (body.status !== 'enabled' && body.status !== 'paused') return problem(422, 'invalid_state')
        return programs.setState(id, params.program!, body.status) ? ok() : notFound
      }, 'owner'),
    },

    // Who takes part -----------------------------------------------------------------------------------------------------
    {
      method: 'GET',
      path: '/api/projects/{id}/people',
      handle: within((_, { id }, role) =>
        ok({
          role,
          people: shownPeople(projects, id),
          ...(role === 'owner' && {
            invitations: projects.invites
              .into(id)
              .filter(({ status }) => status === 'pending')
              .map(shownInvitation),
          }),
        }),
      ),
    },
    {
      method: 'POST',
      path: '/api/projects/{id}/people/invitations',
      handle: within(({ body, person }, { id }) => {
        // Anything `readEmail` gives nothing for is refused before an invite is made.
        const email = readEmail(body.email)
        if (!email) return problem(422, 'invalid_invitation')
        // The role is fixed: nobody can be invited as a second owner.
        return ok({ invitation: shownInvitation(projects.invites.add(id, email, 'member', person)) })
      }, 'owner'),
    },
    {
      method: 'DELETE',
      path: '/api/projects/{id}/people/invitations/{invitation}',
      handle: within(({ params }, { id }) => {
        const invite = projects.invites.find(params.invitation)
        // An invite that wasn't found has no target and fails the first test as well. That test
        // also keeps the owner of one project from withdrawing another's invites. One already
        // accepted or revoked can't be withdrawn any more.
        if (invite?.target !== id || invite.status !== 'pending') return notFound
        projects.invites.settle(invite.id, 'revoked')
        return ok()
      }, 'owner'),
    },
    {
      // The owner sends somebody away, or somebody leaves.
      method: 'DELETE',
      path: '/api/projects/{id}/people/members/{member}',
      handle: within(({ params, person }, { id }, role) => {
        const member = params.member ?? ''
        // Members may name only themselves, while the owner may name anybody.
        if (role !== 'owner' && member !== person.id) return problem(403, 'not_allowed')
        // The owner's own role is 'owner', so they can't leave or be removed this way; they can
        // only delete the project. Somebody who isn't in it gets the same 404.
        if (projects.roleOf(id, { id: member }) !== 'member') return notFound
        projects.leave(id, member)
        return ok()
      }),
    },
    {
      method: 'GET',
      path: '/api/project-invitations',
      // Not behind `within`, as those invited don't take part yet. It brings together the invites
      // to this person and the projects they have joined without owning them.
      handle: ({ person }) =>
        ok({
          invitations: projects.invites.to(person).map((one) => ({
            ...shownInvitation(one),
            ...{ projectName: projects.load(one.target)?.name, invitedBy: projects.nameOf(one.inviter) },
          })),
          sharedProjects: projects.of(person, 'member').map(({ id, name, description }) => {
            const owner = projects.ownerOf(id).name
            return { id, name, description, role: 'member', owner }
          }),
        }),
    },
    {
      method: 'POST',
      path: '/api/project-invitations/{id}/accept',
      // Again without `within`, since accepting is what makes somebody a member. Each reason for a
      // no gives the same 404, while accepting again after having joined still gives ok.
      handle: ({ person, params }) => (projects.answer(params.id!, person, true) ? ok() : notFound),
    },
  ]
}

/**
 * A `const` below the code that uses it, which works because it is called only when a request is
 * handled, long after the module has loaded. The room's route uses it too, so both show people
 * alike.
 */
export const shownPeople = (projects: Projects, id: string) =>
  projects.members(id).map(({ person, role, joined_at: joinedAt }) => ({
    ...{ userId: person, displayName: projects.nameOf(person), role, joinedAt },
  }))
