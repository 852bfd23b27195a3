/** All that a call was given and all that it answered, in a sheet of its own. */
import { type ReactNode, useMemo, useState } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { EngineItem } from '#core/engine/conversation.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { SheetDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { CheckIcon, CopyIcon } from '#renderer/kit/icons/icons.ts'
import { useCopied } from '#renderer/shell/pieces/useCopied.ts'
import { toolParametersText } from '#renderer/transcript/toolFacts/toolFacts.ts'
import styles from './tools.module.css'

/**
 * Handed to useCopied by both copy buttons, so they behave alike.
 */
const COPIED_MS = 1200

/**
 * Renders its own trigger button along with the sheet. The detail is shown and copied as it comes
 * in, so the caller has to take secrets out first; the parameters are cleaned by
 * toolParametersText. With neither of them there is no button at all.
 */
export function ToolDetails({ item, label, detail }: { item: EngineItem; label: string; detail: string | null }) {
  const [open, setOpen] = useState(false)
  // Turning the input into text can be costly for a large call, so it is done again only for a new
  // item, not each time the sheet opens or closes. It stands above the early return because hooks
  // must run on every render.
  const parameters = useMemo(() => toolParametersText(item), [item])
  if (!parameters && !detail) return null
  const trigger = (
    <Button variant="ghost" data-size="compact" className={styles.showDetails} data-tool-details="">
      {translate('action.show_details')}
    </Button>
  )
  return (
    <SheetDialog
      title={label}
      closeLabel={translate('action.close')}
      trigger={trigger}
      open={open}
      onOpenChange={setOpen}
    >
      <div className={styles.details} data-tool-details-content="">
        {parameters && (
          <section data-tool-parameters="">
            <h3>{translate('tool.parameters')}</h3>
            <ToolCopyButton text={parameters} dataAttr="data-tool-copy-parameters" />
            <pre>{parameters}</pre>
          </section>
        )}
        {detail && (
          <section data-tool-full-output="">
            <h3>{translate('copy.output')}</h3>
            <ToolCopyButton text={detail} dataAttr="data-tool-copy-output" />
            <pre>{detail}</pre>
          </section>
        )}
      </div>
    </SheetDialog>
  )
}

/**
 * Copies exactly the text it is given, which is the text shown beside it. The name of the data
 * attribute varies by caller, so it is spread in under a computed key, and the type admits only
 * names that begin with data-.
 */
export function ToolCopyButton({ text, dataAttr }: { text: string; dataAttr: `data-${string}` }): ReactNode {
  // The icon and the label both follow this one flag, so they change and change back together.
  const { copied, copy } = useCopied(text, COPIED_MS)
  return (
    <IconButton
      {...{ [dataAttr]: 'true' }}
      label={translate(copied ? 'action.copied' : 'action.copy')}
      icon={copied ? <CheckIcon size={14} /> : <CopyIcon size={14} />}
      data-size="compact"
      onClick={copy}
    />
  )
}
