/** Lets an Engine's own program tell who the running one is. */
import type { Clock } from '#core/clock.ts'
import { ChromeTargetAnswer, type ChromeTargetDescription, ChromeTargetQuestion } from '#core/records/chromeTarget.ts'
import type { ChromeSource } from '#main/engine/supervisor.ts'
import type { startProgram } from '#main/run/run.ts'
import { CHROME_TARGET_MAX_BYTES } from './target.ts'

const words = ['app-server', '--stdio', '--attach-only', '--native-runtime', '--describe-target']

/** What opens an Engine. Who only asks for its name needs none of it. */
const keys = [
  'RIDAVUZ_RUNTIME_TOKEN',
  'RIDAVUZ_BROWSER_TOOLS_TOKEN',
  'RIDAVUZ_PANE_OWNER',
  'RIDAVUZ_ENGINE_TOKEN',
  'RIDAVUZ_ENGINE_URL',
]

export interface DescribeNeeds {
  clock: Clock
  startProgram: typeof startProgram
}

/** Rejects when it can't be told for certain. */
export async function describeChromeTarget(
  source: ChromeSource,
  signal: AbortSignal,
  { clock, startProgram }: DescribeNeeds,
  limitMs = 5000,
): Promise<ChromeTargetDescription> {
  const refuse = () => new Error('Chrome target verification unavailable')
  const { executable, workspace, pid, dataDir } = source
  // Checked before anything starts, so a source that makes no proper question rejects without
  // running a program.
  const question = ChromeTargetQuestion.parse({
    jsonrpc: '2.0',
    id: 'chrome-describe-1',
    method: 'runtime/describe-target',
    params: {
      contract_version: 1,
      workspace,
      expected_pid: pid,
      expected_data_dir: dataDir,
      config_path: null,
    },
  } satisfies ChromeTargetQuestion)
  // A signal that has aborted already sends no further event, so the listener below would miss it.
  if (signal.aborted || !source.valid()) throw refuse()

  const environment = { ...source.env }
  // Deleted from the copy; the source keeps its own environment.
  for (const key of keys) delete environment[key]
  const input = `${JSON.stringify(question)}\n`
  const program = startProgram(executable, words, { folder: workspace, environment, input })
  const chunks: Uint8Array[] = []
  const size = { output: 0, errors: 0 }
  // Counts both streams but keeps only the output. The chunk that crosses the limit is dropped,
  // and the size stays above it, so the check after the end refuses even on exit code 0.
  const count = (stream: keyof typeof size) => (chunk: Uint8Array) => {
    size[stream] += chunk.length
    if (size[stream] > CHROME_TARGET_MAX_BYTES) program.kill()
    else if (stream === 'output') chunks.push(chunk)
  }
  program.onOutput(count('output'))
  program.onErrorOutput(count('errors'))
  // Time limit and abort only kill; the refusal follows from the exit once the program has closed.
  const cancel = clock.after(limitMs, program.kill)
  signal.addEventListener('abort', program.kill)
  await program.closed
  cancel()
  signal.removeEventListener('abort', program.kill)

  if (program.exit?.code !== 0 || size.output > CHROME_TARGET_MAX_BYTES) throw refuse()
  // Joined before decoding, so a character split between two chunks stays whole; bytes that aren't
  // UTF-8 throw.
  const text = new TextDecoder('utf-8', { fatal: true }).decode(Buffer.concat(chunks))
  // Exactly one line with its end: "{}\n" passes, while "{}", "{}\r\n" and "{}\n\n" don't.
  if (!/^[^\r\n]+\n$/.test(text)) throw refuse()
  const { result } = ChromeTargetAnswer.parse(JSON.parse(text))
  const isMeant =
    result.workspace === workspace && result.expect_owner.pid === pid && result.expect_owner.data_dir === dataDir
  // Asked a second time, because the Engine may have changed while the program ran.
  if (!isMeant || !source.valid()) throw refuse()
  return result
}
