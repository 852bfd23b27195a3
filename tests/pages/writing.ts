/** Put into a window of the application: a plain field that writes a draft, and one button that lets it wait. */
import { composerStore, draftScope, prepareDraft } from '#renderer/foundation/kept/drafts.ts'
import { enqueue, queueStore } from '#renderer/foundation/kept/queues.ts'
import { durableStatus, hasPendingRecords } from '#renderer/foundation/kept/records.ts'

const scope = draftScope('writer', 'conversation')
const draft = composerStore(scope)
const queue = queueStore(scope)

const field = document.createElement('textarea')
field.ariaLabel = 'Draft'
field.style.cssText = 'position: fixed; inset: 0; width: 100%; height: 60%'
// Typing drops the operation key, as a key that was prepared belongs to the text it was prepared
// for.
field.oninput = () => draft.setState({ text: field.value, operationKey: null })
const show = () => {
  const { text } = draft.getState()
  // Typing comes back here through the subscription with the same text and changes nothing. Only a
  // change from elsewhere is written, such as the emptying after "Send later".
  if (field.value !== text) field.value = text
}
draft.subscribe(show)
show()

const wait = document.createElement('button')
wait.textContent = 'Send later'
wait.style.cssText = 'position: fixed; bottom: 0'
wait.onclick = async () => {
  // Without a prepared draft nothing is queued and the text stays. Otherwise its operation key
  // becomes the id in the queue, and the draft is emptied only after that.
  const prepared = await prepareDraft(scope, draft.getState())
  if (!prepared) return
  enqueue(queue, { id: prepared.operationKey, text: prepared.text, images: [] })
  draft.setState({ text: '', operationKey: null })
}
document.body.append(field, wait)

/** For the test. */
Object.assign(globalThis, {
  writing: () => ({
    text: draft.getState().text,
    queue: queue.getState(),
    isKept: !hasPendingRecords(),
    failed: [...durableStatus.getState().failed],
  }),
})
