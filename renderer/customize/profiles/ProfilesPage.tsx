/** Ways of working that a mission's workers can take on: where each comes from, what it says, and how to make one. */
import { type ReactNode, useState } from 'react'
import { ExternalAgentsSection } from '#renderer/customize/ossels/ExternalAgentsSection.tsx'
import { CustomizePageHeader } from '#renderer/customize/place/CustomizePageHeader.tsx'
import { latest } from '#renderer/foundation/latest.ts'
import { readAgentProfileDocument } from '#renderer/foundation/profiles/client.ts'
import { type AgentProfileDraft, agentProfileCopyDraft } from '#renderer/foundation/profiles/draft.ts'
import type { AgentProfile } from '#renderer/foundation/profiles/profiles.ts'
import { useAgentProfiles } from '#renderer/foundation/profiles/useAgentProfiles.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import { CreateProfileDialog } from './CreateProfileDialog.tsx'
import { DeleteProfileDialog } from './DeleteProfileDialog.tsx'
import { ProfileList } from './ProfileList.tsx'
import { ProfileSheet } from './ProfileSheet.tsx'
import styles from './profiles.module.css'
import { useFolderTrust } from './useFolderTrust.ts'

const blank: AgentProfileDraft = { id: '', name: '', description: '', instructions: '' }

/**
 * A union, so that the dialogs for creating and deleting can't both be open. The sheet is separate
 * state and may stay open beneath either.
 */
type Over = { kind: 'create'; draft: AgentProfileDraft; isCopy: boolean } | { kind: 'delete'; profile: AgentProfile }

/** Another folder has others: what was open here is about none of them. */
export function ProfilesPage(): ReactNode {
  // A new key makes React mount Profiles afresh, which resets the search, the open sheet, the
  // dialog and any copy still being read.
  return <Profiles key={useHost(({ state }) => state.workspace)} />
}

/**
 * Holds what the list, the sheet and the dialogs share: the search, the shown profile, the open
 * dialog and a version that makes the list load again. Creating and deleting both end in reload(),
 * so the rows come from a new reading and aren't patched by hand.
 */
function Profiles() {
  useLocale()
  const api = useHost(({ api }) => api)
  const trust = useFolderTrust()
  const [version, setVersion] = useState(0)
  const [search, setSearch] = useState('')
  const [shown, setShown] = useState<AgentProfile | null>(null)
  const [over, setOver] = useState<Over | null>(null)
  // latest is passed as the initializer and not called here, so React calls it once and begin
  // stays the same function through all renders.
  const [begin] = useState(latest)
  const list = useAgentProfiles(version)
  // Empty while the list is loading or blocked, and then taken is empty too. An id missing from
  // taken is therefore no proof that it is free.
  const profiles = list.state === 'ready' ? list.profiles : []
  // Lower case, so that Scribe and scribe count as the same id.
  const taken = new Set(profiles.map(({ id }) => id.toLowerCase()))
  // Built on the last value, so two calls before the next render still count as two.
  const reload = () => setVersion((last) => last + 1)

  function show(next: Over | null) {
    // Makes a copy that is still being read out of date. Without this, its late answer would
    // replace the dialog opened or closed in the meantime.
    begin()
    setOver(next)
  }
  /** What can't be read of it, the person writes anew. */
  async function duplicate(profile: AgentProfile) {
    // Of two quick requests to duplicate, the later one wins; the answer to the first is dropped
    // at the check below.
    const isLatest = begin()
    const read = await readAgentProfileDocument(api, profile.id)
    // Null tells the draft that there is no text to copy; the dialog opens all the same.
    const text = read.state === 'ready' ? read.document.text : null
    if (isLatest()) setOver({ kind: 'create', draft: agentProfileCopyDraft(profile, text, taken), isCopy: true })
  }

  return (
    <div className={styles.page} data-agents-vocabulary="unified" data-customize-page="profiles">
      <div className={styles.top}>
        <CustomizePageHeader
          title={translate('customize.profiles')}
          subtitle={translate('customize.profiles.subtitle')}
          action={
            <Button
              variant="primary"
              onClick={() => show({ kind: 'create', draft: blank, isCopy: false })}
              data-profiles-new=""
            >
              {translate('customize.profiles.new')}
            </Button>
          }
        />
        <SearchField
          className={styles.search!}
          label={translate('customize.profiles.search')}
          placeholder={translate('customize.profiles.search')}
          value={search}
          onValueChange={setSearch}
        />
        <p className={styles.remark}>{translate('customize.profiles.identity_hint')}</p>
      </div>
      <ProfileList
        {...{ list, search, trust, shown }}
        onReload={reload}
        onClear={() => setSearch('')}
        onShow={setShown}
        onDuplicate={(profile) => void duplicate(profile)}
        onDelete={(profile) => show({ kind: 'delete', profile })}
      />
      <ExternalAgentsSection />

      {shown && (
        <ProfileSheet
          key={shown.id}
          // What was saved may have given it another name.
          profile={profiles.find(({ id }) => id === shown.id) ?? shown}
          onClose={() => setShown(null)}
        />
      )}
      {over?.kind === 'create' && (
        <CreateProfileDialog
          key={over.draft.id}
          {...over}
          {...{ taken, trust }}
          onClose={() => show(null)}
          onCreated={reload}
        />
      )}
      {over?.kind === 'delete' && (
        <DeleteProfileDialog
          profile={over.profile}
          onClose={() => show(null)}
          onDeleted={() => {
            // The sheet falls back to shown when the list no longer has the id, so it would go on
            // showing the deleted profile. A sheet about another profile stays open.
            if (shown?.id === over.profile.id) setShown(null)
            reload()
          }}
        />
      )}
    </div>
  )
}
