import { useState } from 'react'
import type { CloudEnvironment } from '#renderer/foundation/cloud/environmentRecords.ts'
import { useKeptText } from '#renderer/foundation/state/useKeptText.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import { contestedIn, edited, type Edits, type Form, formOf, hasEdits, readDraft, writeDraft } from './form.ts'

const noValues: Form['set'] = {}

/** A new one without an environment. What is written lasts until it is saved or given up; the values of variables don't. */
export function useEnvironmentForm(environment: CloudEnvironment | null, first: Pick<Form, 'repositories' | 'size'>) {
  const kept = useKeptText(JSON.stringify(['environment', environment?.id ?? null]))
  const [set, setValues] = useState(noValues)
  const draft = readDraft(kept.text)
  const now: Form = environment
    ? formOf(environment)
    : { ...{ name: '', script: '', network: 'open', domains: [], set: {}, clear: [] }, ...first }
  const form: Form = { ...now, ...draft.edits, set }
  // What a new one begins with is nobody's change.
  const contested = environment ? contestedIn(draft, now) : []
  /** Two open rows can be kept at once, before anything is drawn anew. */
  let written = draft
  return {
    form,
    isChanged: hasEdits(draft, now) || set !== noValues,
    isContested: contested.length > 0,
    change({ set: values, ...edits }: Edits & Partial<Pick<Form, 'set'>>) {
      if (values) setValues(Object.keys(values).length > 0 ? values : noValues)
      // Also where only a value has changed: what is sent is another request.
      written = edited(written, now, edits)
      kept.write(writeDraft(written))
    },
    /** Takes over what somebody else has changed. All else that was written stays. */
    giveWay() {
      const theirs = Object.fromEntries(contested.map((key) => [key, now[key]]))
      kept.write(writeDraft(edited(draft, now, theirs)))
    },
    forget() {
      setValues(noValues)
      kept.write('')
    },
    /** The same until something is changed: an answer can be lost, and the person save again. */
    requestKey() {
      const key = kept.key ?? newOperationKey()
      kept.send(key)
      return key
    },
    /** That has arrived. What was written since stays. */
    finish() {
      setValues((values) => (values === set ? noValues : values))
      kept.finish(kept.text)
    },
  }
}
