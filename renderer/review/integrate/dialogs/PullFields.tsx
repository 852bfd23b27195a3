/** What a pull request is made of. */
import { type ReactNode, useState } from 'react'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Checkbox } from '#renderer/kit/choice/Checkbox.tsx'
import { TextArea } from '#renderer/kit/field/TextArea.tsx'
import { TextField } from '#renderer/kit/field/TextField.tsx'
import { baseOptions, pullRequestTitleFromBranch } from '#renderer/review/integrate/words.ts'
import { Choice } from './Choice.tsx'
import type { StepProps } from './steps.ts'

const longestBody = 16_000

export type PullForm = ReturnType<typeof usePullForm>

export function usePullForm({ home, seen, work }: StepProps) {
  const conversation = useConversationPart(({ state }) => state.title, home.threadId)
  const branch = work.branch ?? ''
  const [title, setTitle] = useState(() => pullRequestTitleFromBranch(branch, conversation))
  const [body, setBody] = useState(() => translate('integrate.pr_body', { branch }))
  const [draft, setDraft] = useState(false)
  const [chosen, setBase] = useState<string | null>(null)
  const bases = baseOptions(seen, work)
  const base = chosen ?? bases[0]
  return {
    ...{ bases, setTitle, setBody, setDraft, setBase },
    wanted: { title, body, draft, base },
    isReady: title.trim() !== '',
  }
}

export function PullFields({ form }: { form: PullForm }): ReactNode {
  const { wanted, bases } = form
  return (
    <>
      <TextField label={translate('integrate.pr_name')} value={wanted.title} onValueChange={form.setTitle} />
      <TextArea
        label={translate('integrate.pr_body_label')}
        rows={4}
        maxLength={longestBody}
        value={wanted.body}
        onValueChange={form.setBody}
      />
      {wanted.base !== undefined && (
        <Choice label={translate('integrate.pr_base')} value={wanted.base} options={bases} onChange={form.setBase} />
      )}
      <Checkbox label={translate('integrate.pr_draft')} checked={wanted.draft} onCheckedChange={form.setDraft} />
    </>
  )
}
