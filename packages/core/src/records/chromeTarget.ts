/** How an Engine describes itself to the browser's companion, which must be sure to speak to that very process. */
import { late, z } from '#core/schema.ts'
import { AbsolutePath, count, text } from './fields.ts'

const Line = text(1, 4096).regex(/^[^\0\r\n]+$/)

export const ChromeTargetOwner = late(() =>
  z.strictObject({
    version: z.literal(1),
    /** Where the Engine keeps its conversations. */
    data_dir: AbsolutePath,
    execution_scope: Line,
    /** Another one for each Engine that was ever started. */
    lease_generation: Line,
    process_start: Line,
    /** Whose process it is. */
    principal: Line,
    /** There it answers as at its port. */
    socket_path: Line,
    pid: count(2, 4_294_967_295),
    config_path: z.null(),
  }),
)
export type ChromeTargetOwner = z.infer<typeof ChromeTargetOwner>

export const ChromeTargetDescription = late(() =>
  z.strictObject({
    contract_version: z.literal(1),
    workspace: AbsolutePath,
    expect_owner: ChromeTargetOwner,
    capabilities: z.tuple([z.literal('native_runtime_v1')]),
  }),
)
export type ChromeTargetDescription = z.infer<typeof ChromeTargetDescription>

/** What the host asks, as one line of JSON. */
export const ChromeTargetQuestion = late(() =>
  z.strictObject({
    jsonrpc: z.literal('2.0'),
    id: z.literal('chrome-describe-1'),
    method: z.literal('runtime/describe-target'),
    params: z.strictObject({
      contract_version: z.literal(1),
      workspace: AbsolutePath,
      expected_pid: count(2, 4_294_967_295),
      expected_data_dir: AbsolutePath,
      config_path: z.null(),
    }),
  }),
)
export type ChromeTargetQuestion = z.infer<typeof ChromeTargetQuestion>

export const ChromeTargetAnswer = late(() =>
  z.strictObject({
    jsonrpc: z.literal('2.0'),
    id: z.literal('chrome-describe-1'),
    result: ChromeTargetDescription,
  }),
)
export type ChromeTargetAnswer = z.infer<typeof ChromeTargetAnswer>
