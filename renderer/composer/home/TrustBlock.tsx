import { useId, useState } from 'react'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { FolderIcon } from '#renderer/kit/icons/icons.ts'
import { plainPath, splitFolder } from './folders.ts'
import styles from './home.module.css'
import { useOpenFolder } from './useRecentFolders.ts'

/** Asks whether the agent may work in a folder that is open for the first time. */
export function TrustBlock({ folder }: { folder: string }) {
  const trust = useApp(({ trust }) => trust)
  const skipTrust = useApp(({ skipTrust }) => skipTrust)
  const scratch = useHost(({ state }) => state.scratchFolder)
  const openFolder = useOpenFolder()
  const [step, setStep] = useState<'asked' | 'working' | 'failed'>('asked')
  const hintId = useId()
  const isWorking = step === 'working'
  const path = plainPath(folder)
  const { name } = splitFolder(path)

  async function agree() {
    setStep('working')
    const isTrusted = await trust(true).catch(() => false)
    setStep(isTrusted ? 'asked' : 'failed')
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: a question with its answers, and no form
    <div
      role="group"
      tabIndex={-1}
      className={styles.question}
      aria-label={translate('trust.heading')}
      aria-describedby={hintId}
      data-trust-question=""
    >
      <p id={hintId} className={styles.hint}>
        {translate('trust.hint')}
      </p>
      <p className={styles.place} title={path} data-trust-path="">
        <FolderIcon size={14} />
        <span className="path">
          <span>{path.slice(0, path.lastIndexOf(name))}</span>
          <span>{path.slice(path.lastIndexOf(name))}</span>
        </span>
      </p>
      <div className={styles.actions} data-trust="">
        <Button variant="primary" loading={isWorking} data-action="trust" onClick={() => void agree()}>
          {translate('action.trust_folder')}
        </Button>
        <Button disabled={isWorking} data-action="skip-trust" onClick={skipTrust}>
          {translate('action.not_now')}
        </Button>
        {scratch && HOST_CAN.folders && (
          <Button disabled={isWorking} data-action="switch-no-folder" onClick={() => void openFolder(scratch)}>
            {translate('trust.switch_no_folder')}
          </Button>
        )}
      </div>
      <p role="status" className={styles.failure}>
        {step === 'failed' && translate('trust.failed')}
      </p>
    </div>
  )
}
