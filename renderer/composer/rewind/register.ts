import { ReceiptDialog, RewindDialog, RewindPicker } from '#renderer/composer/view/slots.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { addActions } from '#renderer/shell/actions/registry.ts'
import { readReceipt, rewind } from './actions.ts'

fill(
  RewindPicker,
  lazyPart(async () => (await import('./RewindPicker.tsx')).RewindPicker),
)
fill(
  RewindDialog,
  lazyPart(async () => (await import('./RewindDialog.tsx')).RewindDialog),
)
fill(
  ReceiptDialog,
  lazyPart(async () => (await import('./ReceiptDialog.tsx')).ReceiptDialog),
)
addActions([rewind, readReceipt])
