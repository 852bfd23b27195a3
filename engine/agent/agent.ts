/**
 * An agent that needs no model: it understands a few plain requests, does them for real, and otherwise shows the person
 * around in their folder. To everything else it is a provider like any other.
 */
import type { Clock } from '#core/clock.ts'
import type { Outcome } from '#engine/tools/deeds/deed.ts'
import { enterFenced } from '#engine/tools/fence/fence.ts'
import type { Inside } from '#engine/workspace/paths.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'
import { lookAround } from './facts.ts'
import { code, many } from './markdown.ts'
import type { Provider, Turn } from './provider.ts'
import { type OwnRequest, readRequest } from './request.ts'
import { createTalk, type Talk } from './talk.ts'
import {
  beginRoutine,
  findText,
  listFolder,
  lookInto,
  readFile,
  runCommand,
  type Task,
  takeUp,
  writeFile,
} from './tools.ts'
import { tour } from './tour.ts'

export interface LocalAgentNeeds {
  workspaces: Workspaces
  clock: Clock
  /** The same turn, whose calls the person's hooks hear of. */
  heard?(turn: Turn): Turn
  /** Makes a routine once the person has agreed. Answers when it runs next. */
  makeRoutine?(turn: Turn, routine: { name: string; prompt: string; rrule: string }): Promise<Outcome<string>>
}

export function createLocalAgent({
  workspaces,
  clock,
  heard = (turn) => turn,
  makeRoutine,
}: LocalAgentNeeds): Provider {
  // Turns one message into one deed. It can call itself, through task.answer or for the
  // instructions of a routine, and then all checks below apply again to the new words.
  async function answer(turn: Turn, talk: Talk, words: string): Promise<void> {
    const request = readRequest(words)
    if (request.do === 'stop') return talk.say('Nothing is running that I could stop.')
    if (turn.workspace === null) {
      return talk.say('This conversation has no folder, and I do all my work in one. Open a folder, then ask me again.')
    }
    // Entered anew for each message, with the posture that holds at that moment.
    const fence = await enterFenced(workspaces, turn.workspace, turn.posture())
    const { inside } = fence
    // What the folder offers itself ends in a command too, so both kinds are barred. Instructions
    // inside a routine's wish come back through answer and meet this check as well; reading,
    // finding and writing go on.
    if (turn.kind === 'run' && (request.do === 'run' || request.do === 'own')) {
      return talk.say('I run no commands while nobody is there. Say it again yourself, and I do it.')
    }
    const task: Task = { turn, talk, workspaces, fence, clock, answer: (more) => answer(turn, talk, more) }
    switch (request.do) {
      case 'list':
        return listFolder(task, request.path)
      case 'read':
        return (await isFolder(inside, request.path)) ? listFolder(task, request.path) : readFile(task, request.path)
      case 'find':
        return findText(task, request.text, request.path)
      case 'write':
        return writeFile(task, request.path, request.content)
      case 'run':
        return runCommand(task, request.command)
      case 'own':
        return runOwn(task, request)
      case 'routine':
        // Its instructions may tell the hours again at which it runs.
        if (turn.kind === 'run') {
          // In a run, "every weekday at 8:00, read kite.txt" becomes just "read kite.txt", so a
          // run never makes another routine. Without a rule for the hours the tour is shown
          // instead.
          return request.wish.rrule === null ? showAround(task) : answer(turn, talk, request.wish.prompt)
        }
        return makeRoutine ? beginRoutine(task, request.wish, (given) => makeRoutine(turn, given)) : showAround(task)
      case 'ask':
        return getAcquainted(task)
      case 'tour':
        return showAround(task)
    }
  }

  return {
    id: 'ridavuz',
    name: 'Ridavuz',
    credentials: 'no_auth',
    models: [{ id: 'guide', name: 'Guide' }],
    async run(given) {
      const turn = heard(given)
      const talk = createTalk(turn, clock)
      // Begins with the prompt and goes on with whatever was said meanwhile, one message after the
      // other, until next has none left. If an answer rejects, as when the turn is stopped, the
      // loop ends and no usage is reported.
      for (let words: string | undefined = turn.prompt; words !== undefined; words = talk.next()) {
        await answer(turn, talk, words)
      }
      // Nobody was paid for this.
      await turn.usage({ input_tokens: 0, output_tokens: 0, total_tokens: 0 })
    },
  }
}

/**
 * Any failure counts as no folder, so a missing or forbidden path goes on to readFile, which tells
 * the person what is wrong. list is passed without its object and so must not depend on this.
 */
const isFolder = async (inside: Inside, path: string) =>
  inside
    .find(path)
    .then(inside.list)
    .then(
      () => true,
      () => false,
    )

const missing = { test: 'no tests', start: 'nothing to start', build: 'nothing to build' }

async function runOwn(task: Task, { what, fixes }: OwnRequest) {
  const { turn, talk, workspaces } = task
  const { commands } = await lookAround(workspaces, task.fence.inside, turn.signal)
  const command = commands.find(({ does }) => does === what)?.line
  const limit = fixes ? 'Fixing things takes a language model, and I work without one.' : ''
  // The remark about fixing goes along with the command, to be said after its result.
  if (command) return runCommand(task, command, limit)
  // Without a wish for fixes the remark is empty, and trim takes away the space left at the end.
  await talk.say(`I find ${missing[what]} in this folder. ${limit}`.trim())
}

async function showAround(task: Task) {
  const { turn, talk, workspaces } = task
  // Both look at the folder at the same time. Only the facts are used here; lookInto is called for
  // the listing that the person sees.
  const [facts] = await Promise.all([lookAround(workspaces, task.fence.inside, turn.signal), lookInto(task, '.')])
  if (facts.source) await takeUp(task, facts.source)
  await talk.say(tour(facts, turn.images.length > 0))
}

/** Two questions whose answers lead somewhere. */
async function getAcquainted(task: Task) {
  const { turn, talk, workspaces } = task
  const facts = await lookAround(workspaces, task.fence.inside, turn.signal)
  // Four places at most are offered. With fewer than two there is nothing to choose, and the
  // second question is left out.
  const places = facts.places.slice(0, 4)
  const answers = await turn.ask([
    {
      id: 'next',
      header: 'Next step',
      question: `What shall we do in ${facts.name}?`,
      options: [
        { label: 'Look around', description: 'A short tour of the folder' },
        { label: 'Find what is left to do', description: 'Every TODO in the files' },
        { label: 'Nothing yet', description: 'I wait until you need me' },
      ],
    },
    ...(places.length > 1
      ? [
          {
            id: 'places',
            header: 'Places',
            question: 'Which parts interest you?',
            options: places.map(({ path, files }) => ({ label: path, description: many(files, 'file') })),
            multi_select: true,
          },
        ]
      : []),
  ])
  // No answers at all and skipped ones both give an empty list. Where an answer has no value, its
  // label counts.
  const given = (id: string) =>
    (answers ?? []).filter((one) => one.id === id && one.kind !== 'skipped').map((one) => one.value || one.label)
  const [next] = given('next')
  // Only places that were offered get through, so other words typed here are never taken for a
  // path.
  const chosen = given('places').filter((name) => places.some(({ path }) => path === name))
  if (!next && !chosen.length) return talk.say('That’s fine. Ask me when you like.')
  // One after the other, and before the next step, so that the listings appear in the order
  // chosen.
  for (const path of chosen) await listFolder(task, path)
  if (next === 'Look around') return showAround(task)
  if (next === 'Find what is left to do') return findText(task, 'TODO', '')
  // Words of the person's own are treated like a new message. The labels compared above must
  // therefore match the options exactly, or a choice would end up here as a request.
  if (next && next !== 'Nothing yet') return task.answer(next)
  // Only "Nothing yet" without a chosen place gets this far with nothing shown. If places were
  // listed, they are answer enough.
  if (!chosen.length) return talk.say(`Then I’ll wait. ${code('list')} is a good way to wake me.`)
}
