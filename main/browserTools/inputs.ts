/** What the arguments of the tools may be. */
import { z } from '#core/schema.ts'

/**
 * From one character up to the given number: an empty string is refused, not taken as left out.
 */
const words = (most: number) => z.string().min(1).max(most)
const selector = words(512).optional()

/**
 * Strict objects: an unknown argument is an error, not dropped. The text to type may be empty,
 * unlike the others.
 */
export const ToolInput = {
  browser_open: z.strictObject({ url: words(2048) }),
  browser_read: z.strictObject({ selector }),
  browser_screenshot: z.strictObject({}),
  browser_click: z.strictObject({ selector, text: words(256).optional() }),
  browser_type: z.strictObject({
    selector,
    label: words(256).optional(),
    text: z.string().max(8192),
    submit: z.boolean().optional(),
  }),
  browser_history: z.strictObject({ action: z.enum(['back', 'forward', 'reload']) }),
  ask_for_api_key: z.strictObject({ provider: words(128) }),
  connect_connector: z.strictObject({ id: words(64) }),
}
