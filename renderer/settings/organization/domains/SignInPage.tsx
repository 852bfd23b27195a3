/** The domains that the organization has shown to be its own. */
import { type ReactNode, useState } from 'react'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import { useKeptText } from '#renderer/foundation/state/useKeptText.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { CheckIcon, CopyIcon, MoreIcon } from '#renderer/kit/icons/icons.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Menu, MenuItem } from '#renderer/kit/menu/Menu.tsx'
import {
  addOrgDomain,
  listOrgDomains,
  removeOrgDomain,
  verifyOrgDomain,
} from '#renderer/settings/organization/client.ts'
import { useOrganization, useOrgLoad } from '#renderer/settings/organization/context.ts'
import { FieldDialog } from '#renderer/settings/organization/FieldDialog.tsx'
import styles from '#renderer/settings/organization/organization.module.css'
import { Refused } from '#renderer/settings/organization/pieces.tsx'
import type { OrgDomain } from '#renderer/settings/organization/records.ts'
import { type OrgChange, useOrgChange } from '#renderer/settings/organization/useOrgChange.ts'
import { formatOrgDate } from '#renderer/settings/organization/words.ts'
import { handsFocusInPage, handsFocusWithin } from '#renderer/shell/pieces/settings/handFocus.ts'
import { SettingsSection } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'
import { useCopied } from '#renderer/shell/pieces/useCopied.ts'

/**
 * The capability is checked before `Domains` is mounted, so nobody without it sends the request
 * for the list. While no organization is known the notice stands here too.
 */
export const SignInPage = (): ReactNode =>
  useOrganization()?.can('org.sso.write') ? <Domains /> : <Notice title={translate('org.domains.owner_only')} />

/**
 * The add button waits for a first answer, since `value` is null until then. After a refusal that
 * isn't `isGone`, the old list stays on the page with the refusal below it.
 */
function Domains() {
  // `listOrgDomains` is handed over as it is because `useOrgLoad` needs the same function each
  // time. An arrow written here would be new on each render, make a new `reload`, and so read
  // again after every answer.
  const { value, refusal, reload } = useOrgLoad(listOrgDomains)
  // One for the whole list: while a change in one row is busy, the check buttons of the others are
  // disabled too, and a refusal appears once, below the section. The dialog has its own, so its
  // refusals show up in the dialog instead.
  const changes = useOrgChange(reload)
  const [isAdding, setAdding] = useState(false)
  return (
    <SettingsSection
      title={translate('org.domains.title')}
      action={
        value && (
          <Button data-org-domain-add="" onClick={() => setAdding(true)}>
            {translate('org.domains.add')}
          </Button>
        )
      }
      below={
        <>
          <Refused refusal={refusal} retry={reload} />
          <Refused refusal={changes.refusal} />
          {isAdding && <AddDialog reload={reload} onClose={() => setAdding(false)} />}
        </>
      }
    >
      {value?.domains.length === 0 && <p className={styles.nothing}>{translate('org.domains.none')}</p>}
      {value?.domains.map((domain) => (
        <DomainRow key={domain.domain} domain={domain} changes={changes} />
      ))}
    </SettingsSection>
  )
}

/**
 * Only `Domains` mounts this, and that needs an organization, hence the `!` on the context.
 */
function AddDialog({ reload, onClose }: { reload(): Promise<unknown>; onClose(): void }) {
  const { organization } = useOrganization()!
  // The id in the key keeps a half-written domain apart from that of another organization.
  const text = useKeptText(`domain ${organization.id}`)
  const { refusal, isBusy, change } = useOrgChange(reload)
  const isHere = useIsHere()

  async function add(domain: string) {
    // Lower case is for the values of the message alone: typing 'Example.COM' sends it as typed,
    // while the message gets 'example.com'.
    const values = { domain: domain.toLowerCase() }
    // When the change didn't succeed, everything after this is skipped: text and dialog stay, so
    // the person can correct it and try again.
    if (!(await change((place) => addOrgDomain(place, domain), 'org.domains.added', values))) return
    // Comes before the question whether the dialog is still here: the domain is added either way,
    // and its text has done its work.
    text.finish(text.text)
    // The dialog may have been left during the request. Closing then would reach a parent that has
    // moved on.
    if (isHere()) onClose()
  }
  // To cancel drops the text. `onClose` is also passed to the dialog on its own, and that way
  // leaves the kept text alone.
  function cancel() {
    text.write('')
    onClose()
  }
  return (
    <FieldDialog
      title={translate('org.domains.add')}
      line={translate('org.domains.add_line')}
      field={{ label: translate('org.domains.field'), mono: true }}
      text={text}
      submit={translate('org.domains.add')}
      onSubmit={(domain) => void add(domain)}
      onCancel={cancel}
      {...{ isBusy, refusal, onClose }}
    />
  )
}

/**
 * Made once, outside the component. React detaches and attaches a ref callback again whenever it
 * is another function, which would happen on each render if it were made in the row.
 */
const handsFocusInRow = handsFocusWithin('[data-setting]')

/**
 * Whatever the row shows comes from `own`. It holds no state of its own, so a verified domain
 * looks different only after the list has been read again.
 */
function DomainRow({ domain: own, changes }: { domain: OrgDomain; changes: OrgChange }) {
  const { domain, status, verifiedAt, verification } = own
  const { change, isBusy } = changes
  // Any other status is treated as pending: the row then offers the check and, if the answer had
  // one, the proof.
  const isVerified = status === 'verified'
  // The place is handed in by `change`, so the row needn't ask for the context. The domain name
  // itself serves as the id in the path.
  const check = () => void change((place) => verifyOrgDomain(place, domain), 'org.domains.verified_toast', { domain })
  const remove = () => void change((place) => removeOrgDomain(place, domain), 'org.domains.removed', { domain })
  return (
    <SettingRow
      id={`domain_${domain}`}
      label={domain}
      line={
        isVerified
          ? translate('org.domains.verified', { date: formatOrgDate(verifiedAt) })
          : translate('org.domains.pending')
      }
      control={
        <span ref={handsFocusInPage} className={styles.ways}>
          {!isVerified && (
            <Button ref={handsFocusInRow} disabled={isBusy} focusableWhenDisabled onClick={check}>
              {translate('org.domains.check')}
            </Button>
          )}
          <Menu
            align="end"
            trigger={
              <IconButton
                className={styles.more}
                label={translate('org.domains.more', { domain })}
                icon={<MoreIcon />}
              />
            }
          >
            <MenuItem tone="danger" label={translate('org.domains.remove')} onClick={remove} />
          </Menu>
        </span>
      }
      below={!isVerified && verification && <Proof {...verification} />}
    />
  )
}

/**
 * The line shows name, record type and value together, but the button copies the value alone, as
 * that is what `useCopied` is given.
 */
function Proof({ name, value }: { name: string; value: string }) {
  const { copied, copy } = useCopied(value, 2000)
  return (
    <div className={styles.proof}>
      <code>{`${name}  TXT  ${value}`}</code>
      <Button variant="ghost" data-size="compact" onClick={copy}>
        {copied ? <CheckIcon size={14} /> : <CopyIcon size={14} />}
        {translate(copied ? 'action.copied' : 'action.copy')}
      </Button>
    </div>
  )
}
