/** Another skill: from a link, or one that the person writes. */
import { type FormEvent, type ReactNode, type Ref, useId, useRef, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { installSkill } from '#renderer/apps/skills/requests.ts'
import { NetworkApproval } from '#renderer/customize/browse/NetworkApproval.tsx'
import { revealOrCopyPath } from '#renderer/customize/shared/revealOrCopyPath.ts'
import { copyText } from '#renderer/foundation/page/copyText.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { SegmentedControl } from '#renderer/kit/button/SegmentedControl.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { TextField } from '#renderer/kit/field/TextField.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import styles from './skills.module.css'

export type AddMode = 'link' | 'own'

/** A repository, or any address on the web. */
export const isSkillSource = (text: string): boolean => /^(github:[^/\s]+\/[^/\s]+|https?:\/\/\S+)$/i.test(text.trim())

interface AddSkillDialogProps {
  api: HostApi
  /** Where the person's own lie. */
  directory: string
  start: AddMode
  onClose(): void
  onInstalled(): void
  onCreateWithAgent(): void
}

export function AddSkillDialog({ start, onClose, ...props }: AddSkillDialogProps): ReactNode {
  const [mode, setMode] = useState(start)
  const form = useId()
  const source = useRef<HTMLInputElement>(null)
  const install = useInstall(props)
  const { isBusy, isAsking } = install
  return (
    <ModalDialog
      open
      onOpenChange={(open) => open || isBusy || isAsking || onClose()}
      initialFocus={start === 'link' ? source : 'content'}
      title={translate('skills.add.title')}
      closeLabel={translate('action.close')}
      actions={
        mode === 'own' ? (
          <Button onClick={onClose}>{translate('action.close')}</Button>
        ) : (
          <>
            <Button disabled={isBusy} onClick={onClose}>
              {translate('action.cancel')}
            </Button>
            <Button variant="primary" type="submit" form={form} loading={isBusy} disabled={!install.isValid}>
              {translate('skills.add.install')}
            </Button>
          </>
        )
      }
    >
      <div className={styles.form}>
        <SegmentedControl
          aria-label={translate('skills.add.title')}
          value={mode}
          onValueChange={(next) => setMode(next)}
          disabled={isBusy}
          options={[
            { value: 'link', label: translate('skills.add.link') },
            { value: 'own', label: translate('skills.add.own') },
          ]}
        />
        {mode === 'link' ? <FromLink id={form} field={source} {...install} /> : <YourOwn {...props} />}
      </div>
      {install.approval}
    </ModalDialog>
  )
}

function useInstall({ api, onInstalled }: Pick<AddSkillDialogProps, 'api' | 'onInstalled'>) {
  const [source, setSource] = useState('')
  const [scope, setScope] = useState<'global' | 'project'>('global')
  const [isBusy, setBusy] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)
  const [host, setHost] = useState<string | null>(null)
  const isValid = isSkillSource(source)

  async function install() {
    if (!isValid || isBusy) return
    setBusy(true)
    setProblem(null)
    const result = await installSkill(api, source.trim(), scope)
    setBusy(false)
    if (result.ok) onInstalled()
    else if (result.approvalHost) setHost(result.approvalHost)
    else setProblem(result.problem ?? translate('skills.not_done'))
  }

  const approval = (
    <NetworkApproval
      api={api}
      approval={host === null ? null : { host, retry: () => void install() }}
      onEnd={(text) => {
        setHost(null)
        setProblem(text)
      }}
    />
  )
  return { source, setSource, scope, setScope, isValid, isBusy, isAsking: host !== null, problem, install, approval }
}

function FromLink(
  props: Omit<ReturnType<typeof useInstall>, 'approval'> & { id: string; field: Ref<HTMLInputElement> },
) {
  const { id, field, source, setSource, scope, setScope, isBusy, problem, install } = props
  const where = translate('skills.add.where')
  const submit = (event: FormEvent) => {
    event.preventDefault()
    void install()
  }
  return (
    <form id={id} className={styles.form} onSubmit={submit}>
      <TextField
        ref={field}
        mono
        spellCheck={false}
        autoComplete="off"
        label={translate('skills.add.source')}
        placeholder="github:owner/repository"
        value={source}
        readOnly={isBusy}
        onValueChange={setSource}
      />
      <div className={styles.where}>
        <span aria-hidden>{where}</span>
        <SegmentedControl
          aria-label={where}
          value={scope}
          onValueChange={(next) => setScope(next)}
          disabled={isBusy}
          options={[
            { value: 'global', label: translate('skills.group.yours') },
            { value: 'project', label: translate('skills.group.project') },
          ]}
        />
      </div>
      <p className={styles.none}>{translate('skills.add.registry_note')}</p>
      {problem && <Notice tone="error">{problem}</Notice>}
    </form>
  )
}

function YourOwn({ api, directory, onCreateWithAgent }: Omit<AddSkillDialogProps, 'start' | 'onClose'>) {
  const toasts = useToastManager()
  return (
    <>
      <p>{translate('skills.add.own_line')}</p>
      {directory && <p className={styles.path}>{directory}</p>}
      <div className={styles.buttons}>
        <Button onClick={onCreateWithAgent}>{translate('skills.create_agent')}</Button>
        {directory && (
          <>
            <Button variant="ghost" onClick={() => void revealOrCopyPath(api, directory, toasts)}>
              {translate('skills.open_folder')}
            </Button>
            <Button
              variant="ghost"
              onClick={() => copyText(directory) && toasts.add({ title: translate('action.copied') })}
            >
              {translate('skills.copy_path')}
            </Button>
          </>
        )}
      </div>
    </>
  )
}
