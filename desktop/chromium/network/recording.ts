/**
 * Who may use the microphone. The browser gives a permission to all pages of an application at once, so each page asks here
 * before it asks the browser.
 */
import type { Bridge, Permissions } from '#desktop/shell.ts'
import type { Policy } from './policy.ts'

type Rule = Parameters<Permissions['judgeRecording']>[0]

export function createRecording({ bridge, policy }: { bridge: Bridge; policy(): Policy }): Permissions {
  let judge: Rule = () => false
  bridge.handle('shell:record', async ({ page }, wish) => {
    if (!judge(page, wish as Parameters<Rule>[1])) return false
    await policy().setMicrophone(true)
    return true
  })
  return {
    judgeRecording(rule) {
      judge = rule
    },
    endRecording: async () => policy().setMicrophone(false),
  }
}
