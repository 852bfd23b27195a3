/** What the people begin with who are there from the start, so that there is something to see. */
import type { Store } from '#platform/store/store.ts'
import { addChatLink } from './chats.ts'
import type { Programs } from './programs.ts'
import type { Projects } from './projects.ts'
import { addMessage } from './rooms.ts'

const hour = 3_600_000

export function seedProjects(store: Store, projects: Projects, programs: Programs, now: number): void {
  // One write holds both the check and everything that is added, so the two belong together.
  store.write(() => {
    // Somebody has been here, and may have removed all of it.
    const isUsed = store.get('select 1 as some from sessions') ?? store.get('select 1 as some from projects')
    // A single row in either table is enough to stop. After the first seeding there are projects,
    // so a second call adds nothing, and a session stops it even when all projects are gone.
    if (isUsed) return
    // Times are counted back from `now`, in UTC: with `now` at noon on the 10th, `ago(26)` is
    // 10:00 on the 9th.
    const ago = (hours: number) => new Date(now - hours * hour).toISOString()
    // Spread before the fields of each project, so that a field written later wins: the first
    // project replaces the empty `instructions`, the second keeps them.
    const nothing = { instructions: '', defaultRepoProvider: '', defaultRepo: '', defaultBranch: '' }
    const [mira, jonas, yuki] = [{ id: 'mira' }, { id: 'jonas' }, { id: 'yuki' }]

    const { id } = projects.add(mira, {
      ...{ ...nothing, name: 'Faster uploads' },
      description: 'Uploads go on after a lost connection, also for files of many gigabytes.',
      instructions: 'Measure before and after. Every change to the upload needs a test with a dropped connection.',
    })
    for (const person of [jonas, yuki]) projects.join(id, person.id, 'member')
    projects.addNote(id, 'fact', 'Customers send videos of 2 to 10 GB, mostly over mobile networks.')
    projects.addFile(id, {
      name: 'traces.csv',
      mime: 'text/csv',
      content: 'connection,seconds\ntrain,640\noffice,12\n',
    })
    // They cost something, so none of them runs until somebody wants it.
    const upload = { name: 'Upload times, every Monday', prompt: 'Measure how long an upload of 2 GB takes.' }
    // Day 1 at hour 7 is the Monday that the name promises; days 1 and 4 below are Monday and
    // Thursday.
    programs.add(id, { ...upload, days: [1], hour: 7 }, 'paused')
    const logs = { name: 'Check the retry logs', prompt: 'Look for uploads that were tried more than ten times.' }
    programs.add(id, { ...logs, days: [1, 4], hour: 6 }, 'draft')
    // Without a `root` a message stands by itself. What `addMessage` returns can be given as the
    // `root` of an answer.
    const say = (by: { id: string }, body: string, at: string, root: string | null = null) =>
      addMessage(store, id, by, { body, at, root })
    say(yuki, 'Which files do customers on trains send most?', ago(50))
    // Kept because the answer one hour later needs it. The three messages are added from oldest to
    // newest: 50, 26 and 25 hours ago.
    const root = say(
      jonas,
      'How long may an upload wait for its network? Customers on trains lose it for ten minutes and more.',
      ago(26),
    )
    say(yuki, 'The server keeps chunks for a day. So a day, I would say.', ago(25), root)
    addChatLink(store, mira, id, { channel: 'slack', actorId: 'mira', workspaceLabel: 'harbour-works' })
    addChatLink(store, mira, id, { channel: 'telegram', actorId: '48201177', workspaceLabel: null })

    // Begun by somebody else than the first project, so the one who began that one is a plain
    // member here, and the third person has an invitation that is still open.
    const { id: field } = projects.add(yuki, {
      ...{ ...nothing, name: 'Field tests' },
      description: 'What happens to the application on boats, trains and mountains.',
    })
    projects.join(field, mira.id, 'member')
    projects.invites.add(field, 'jonas@ridavuz.test', 'member', yuki)
  })
}
