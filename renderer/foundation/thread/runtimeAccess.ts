/*
 * Condenses an agent's specification, which may have any shape, into the folder it works in and
 * what it may do there. `Spec` picks out the few fields that matter, and `summarizeRuntimeAccess`
 * weighs tool lists against shell and write permissions. A specification that can't be read yields
 * a null folder and an empty `access`.
 */
import { z } from '#core/schema.ts'
import { orNull, read, record, words } from '#core/records/open.ts'
import type { RuntimeAccess } from './types.ts'

const names = z.array(words)

/** As much of an agent's specification as says where it works and what it may do. */
const Spec = record(() => ({
  workspace: orNull(words),
  launch_manifest: orNull(record(() => ({ cwd: orNull(words) }))),
  tool_profile: orNull(record(() => ({ explicit: orNull(names) }))),
  runtime_profile: orNull(
    record(() => ({
      shell: orNull(z.enum(['none', 'read_only', 'full'])),
      permissions: orNull(record(() => ({ write: orNull(z.boolean()) }))),
      tools: orNull(record(() => ({ explicit: orNull(names) }))),
      denied_tools: orNull(names),
    })),
  ),
}))

/** Access that the profile leaves to the policy of each call is 'policy'; what it doesn't settle is missing. */
export function summarizeRuntimeAccess(spec: unknown): RuntimeAccess {
  const { workspace, launch_manifest, tool_profile, runtime_profile } = read(Spec, spec) ?? {}
  const { shell, permissions, tools, denied_tools } = runtime_profile ?? {}
  const lists = [tool_profile?.explicit, tools?.explicit].filter((list) => list !== null && list !== undefined)
  const folder = workspace?.trim() || launch_manifest?.cwd?.trim() || null

  // One empty list is enough to shut everything, even if the other list names tools. A list that
  // is missing says nothing and was filtered out above.
  if (lists.some((list) => !list.length) || denied_tools?.includes('*')) {
    return { workspace: folder, access: { commands: 'none', files: 'none', browser: 'none', desktop: 'none' } }
  }
  // Where tools are narrowed by name, 'full' no longer proves that commands are open, so the field
  // stays missing. The limits 'none' and 'read_only' hold regardless.
  const restricted = lists.length > 0 || Boolean(denied_tools?.length)
  const access: RuntimeAccess['access'] = {}
  if (shell === 'none') access.commands = 'none'
  if (shell === 'read_only') access.commands = 'read'
  if (shell === 'full' && !restricted) access.commands = 'policy'
  if (permissions?.write === false) access.files = 'read'
  if (permissions?.write === true && !restricted) access.files = 'policy'
  return { workspace: folder, access }
}
