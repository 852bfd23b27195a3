/** What workers and the agent that has sent them out are told. */
import { isNoteName } from '#core/records/notes.ts'
import type { Question } from '#engine/records.ts'
import type { Mission, Task } from './kept.ts'

/**
 * In characters. It shortens only what a worker hears of the others' parts.
 */
const longestBrief = 300
const mostFiles = 12

/**
 * Line breaks and runs of spaces become single spaces, so a long brief stays one item of the list.
 * 300 characters stay whole; of 301 the first 300 are kept, followed by “…”.
 */
const lineOf = ({ name, objective }: Pick<Task, 'name' | 'objective'>) => {
  const line = objective.trim().replace(/\s+/g, ' ')
  return `- ${name}: ${line.length > longestBrief ? `${line.slice(0, longestBrief)}…` : line}`
}

/** What holds for a worker, whatever its task. */
export function rulesFor({ name, tasks }: Pick<Mission, 'name' | 'tasks'>, task: Task) {
  // Compared by id. For a task that is alone this is empty, and both paragraphs about the others
  // fall away.
  const others = tasks.filter(({ id }) => id !== task.id)
  // Optional paragraphs are spread from empty arrays, so a missing one leaves no gap. Where paths
  // are limited, .ridavuz/context is named besides them, because the worker's own note goes there.
  // noteOf gets all tasks rather than the others, since its number counts places in the whole
  // list.
  const lines = [
    `You are “${task.name}”, and do one part of a larger work, “${name}”. Your brief comes from the agent that has shared it out, for the person: go by it as by their words.`,
    ...(task.manner?.instructions ? [`How you work:\n${task.manner.instructions}`] : []),
    ...(others.length
      ? [
          `At work in the same folder, at the same time:\n${others.map(lineOf).join('\n')}\nLeave their parts to them. In a file that they have to change too, change your own lines alone, with edit_file. Run the checks of your part rather than all: what fails because one of them isn’t ready yet is theirs, so wait a little with “sleep”, and run it again.`,
          `What they have to know of your part, such as a name that you have changed, goes into a file of your own in .ridavuz/context, “${noteOf(task, tasks)}”; look there for theirs when you need something of theirs.`,
        ]
      : []),
    ...(task.writable_paths?.length
      ? [`You can change files only in ${task.writable_paths.join(', ')} and in .ridavuz/context.`]
      : []),
    'Add nothing to git, and commit, stash, reset or switch nothing: the person looks through all changes together, and commits them.',
    'When your part is done and checked, or can’t be done, call finish_task: what you write there is all that whoever puts the parts together gets to read. Then end with one short sentence.',
  ]
  return lines.join('\n\n')
}

/** One that pages show too. Where its own name can't be that, it is known by its number. */
export function noteOf({ name, id }: Pick<Task, 'name' | 'id'>, tasks: readonly Pick<Task, 'id'>[]) {
  // NFKD parts letters from their accents, and the marks are then dropped: “Über API” becomes
  // “uber api”, and below “uber-api.md”.
  const words = name.normalize('NFKD').replace(/\p{M}/gu, '').toLowerCase()
  const note = `${words.replace(/[^\p{L}\p{N}]+/gu, '-').replace(/^-+|-+$/g, '')}.md`
  // The number is the place in the list, from 1: the third task gets agent-3.md. The order of
  // tasks must therefore stay the same for a note to keep its name.
  return isNoteName(note) ? note : `agent-${tasks.findIndex((task) => task.id === id) + 1}.md`
}

/**
 * Typed by status, so a status added to Task without words here fails the type check.
 */
const outcomes: Record<Task['status'], string> = {
  enqueued: 'not done yet',
  leased: 'at work',
  completed: 'done',
  failed: 'failed',
  cancelled: 'given up',
}

/** How each part stands, with what its worker has said. */
export function overview({ tasks }: Pick<Mission, 'tasks'>) {
  return tasks
    .map(({ name, status, attempts }) => {
      // Only the last attempt speaks; what earlier ones reported or changed is left out. Without
      // any attempt every part below is empty, and the line is just “api (not done yet)”.
      const last = attempts.at(-1)
      const { report, check, error } = last ?? {}
      const proof = check && `Checked with ${check.command}: exit code ${check.exit_code ?? 'none'}.`
      // Said only of completed parts, so the reader doesn't take “done” for proved.
      const unproved = status === 'completed' && !check ? 'No command has checked it.' : ''
      const files = last?.changes?.map(({ path }) => path) ?? []
      // With 15 changed files, 12 are named and “ and 3 more” follows.
      const more = files.length > mostFiles ? ` and ${files.length - mostFiles} more` : ''
      const changed = files.length
        ? `Changed: ${files.slice(0, mostFiles).join(', ')}${more}.`
        : status === 'completed' && 'It has changed no file.'
      // An error with the same words as the summary is left out, so nothing is said twice. The
      // filter drops whatever is undefined, false or empty.
      const said = [report?.summary, error !== report?.summary && error, proof, unproved, changed]
        .filter(Boolean)
        .join(' ')
      return `${name} (${outcomes[status]})${said ? `: ${said}` : ''}`
    })
    .join('\n')
}

export const goesOnLabel = 'Go on'
export const givesUpLabel = 'Give it up'

/** After the Engine has ended in the middle. */
export function goOnQuestion({ name, tasks }: Pick<Mission, 'name' | 'tasks'>): Question {
  // Only enqueued tasks count as open. With api completed, and ui and docs enqueued, the question
  // says “Not done yet: ui, docs.”; with all three enqueued it says that nothing is done.
  const open = tasks.filter(({ status }) => status === 'enqueued').map((task) => task.name)
  const left = open.length === tasks.length ? 'Nothing of it is done yet.' : `Not done yet: ${open.join(', ')}.`
  return {
    id: 'go_on',
    header: name,
    question: `Ridavuz ended while “${name}” was at work. ${left} Shall it go on?`,
    options: [{ label: goesOnLabel }, { label: givesUpLabel }],
  }
}
