/** What a pull request is made of. */
import { type ReactNode, useRef, useState } from 'react'
import { finishAll, useKeptText } from '#renderer/foundation/state/useKeptText.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Checkbox } from '#renderer/kit/choice/Checkbox.tsx'
import { TextArea } from '#renderer/kit/field/TextArea.tsx'
import { TextField } from '#renderer/kit/field/TextField.tsx'
import { baseOptions, pullRequestTitleFromBranch } from '#renderer/review/integrate/words.ts'
import { Choice } from './Choice.tsx'
import type { StepProps } from './steps.ts'

/**
 * In characters, for the description of the pull request.
 */
const longestBody = 16_000

/**
 * Taken from the hook, so what it returns is the one place where the form's shape is defined.
 */
export type PullForm = ReturnType<typeof usePullForm>

export function usePullForm({ home, seen, work }: StepProps) {
  const conversation = useConversationPart(({ state }) => state.title, home.threadId)
  const branch = work.branch ?? ''
  // Folder and branch are both part of the keys, so each pairing has its own title and body, and a
  // text written for one branch isn't found under another.
  const place = `${seen.tree.path} ${branch}`
  const title = useKeptText(`pull title ${place}`, pullRequestTitleFromBranch(branch, conversation))
  const body = useKeptText(`pull body ${place}`, translate('integrate.pr_body', { branch }))
  const [draft, setDraft] = useState(false)
  // Null means that the person hasn't picked a base.
  const [chosen, setBase] = useState<string | null>(null)
  const field = useRef<HTMLInputElement>(null)
  const bases = baseOptions(seen, work)
  // Until a pick is made this follows the first option, even when the options change. With no
  // options it is undefined, and PullFields then leaves the select out.
  const base = chosen ?? bases[0]
  // Travels inside wanted to the action that opens the pull request, and ends both kept texts
  // together.
  const onOpened = () => finishAll([title, body])
  return {
    ...{ bases, title, body, setDraft, setBase, field },
    wanted: { title: title.text, body: body.text, draft, base, onOpened },
    isReady: title.text.trim() !== '',
  }
}

export function PullFields({ form }: { form: PullForm }): ReactNode {
  // Holds no state: all fields write to the form, so the dialog around it reads the same values
  // when it confirms.
  const { wanted, bases, title, body, field } = form
  return (
    <>
      <TextField ref={field} label={translate('integrate.pr_name')} value={title.text} onValueChange={title.write} />
      <TextArea
        label={translate('integrate.pr_body_label')}
        rows={4}
        maxLength={longestBody}
        value={body.text}
        onValueChange={body.write}
      />
      {wanted.base !== undefined && (
        <Choice label={translate('integrate.pr_base')} value={wanted.base} options={bases} onChange={form.setBase} />
      )}
      <Checkbox label={translate('integrate.pr_draft')} checked={wanted.draft} onCheckedChange={form.setDraft} />
    </>
  )
}
