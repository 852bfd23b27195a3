/**
 * Runs a person's expression. One like "(a+)+$" can take years for a single line: on the page's own thread the window would
 * stand still with all that is written in it. So it has a thread that can be ended.
 */
import type { MatchQuestion } from './matcher.worker.ts'
import type { LineMatch, SearchPattern } from './pattern.ts'

export interface Matcher {
  /** Null once the search is over, or when the expression finds no end. */
  match(content: string, most: number): Promise<LineMatch[] | null>
  end(): void
}

/** For one file. Common expressions need a few milliseconds. */
const longestMs = 10_000

export function createMatcher(pattern: SearchPattern, limitMs = longestMs): Matcher {
  const thread = new Worker(new URL('./matcher.worker.ts', import.meta.url), { type: 'module' })
  /** Answers come in the order of the questions. */
  const waiting: ((matches: LineMatch[] | null) => void)[] = []
  let isOver = false
  let timer: ReturnType<typeof setTimeout> | undefined

  function watch() {
    clearTimeout(timer)
    if (waiting.length > 0) timer = setTimeout(end, limitMs)
  }
  function end() {
    isOver = true
    thread.terminate()
    clearTimeout(timer)
    for (const answer of waiting.splice(0)) answer(null)
  }
  thread.addEventListener('error', end)
  thread.addEventListener('message', ({ data }: MessageEvent<LineMatch[]>) => {
    waiting.shift()?.(data)
    watch()
  })

  return {
    end,
    match: (content, most) =>
      new Promise((answer) => {
        if (isOver) return answer(null)
        waiting.push(answer)
        if (waiting.length === 1) watch()
        thread.postMessage([content, pattern, most] satisfies MatchQuestion)
      }),
  }
}
