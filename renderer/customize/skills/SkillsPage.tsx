/** The know-how that agents can pick up: where it comes from, and whether they may use it. */
import { type ReactNode, useMemo, useState } from 'react'
import { notifySkillsChanged } from '#renderer/apps/skills/changes.ts'
import type { Skill } from '#renderer/apps/skills/groups.ts'
import { setSkillEnabled } from '#renderer/apps/skills/requests.ts'
import { useSkills } from '#renderer/apps/skills/useSkills.ts'
import { CustomizePageHeader } from '#renderer/customize/place/CustomizePageHeader.tsx'
import { PageSkeleton } from '#renderer/customize/place/PageSkeleton.tsx'
import { writeWithAgent } from '#renderer/customize/shared/writeWithAgent.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { selectSkill, useSkillSelection } from '#renderer/foundation/state/shared/customize.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { translateLive, useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import { ChevronDownIcon } from '#renderer/kit/icons/icons.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Menu, MenuItem } from '#renderer/kit/menu/Menu.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { showUndoToast } from '#renderer/kit/toast/undoToast.ts'
import { AddSkillDialog, type AddMode } from './AddSkillDialog.tsx'
import { SkillDetail } from './SkillDetail.tsx'
import { SkillGroups } from './SkillGroups.tsx'
import { StandingContextBudgetCard } from './StandingContextBudgetCard.tsx'
import styles from './skills.module.css'
import { skillNeedsReview, useSkillAudits } from './useSkillAudits.ts'

/**
 * One shared array, so that rows keeps its identity while nothing is loaded and the memo below
 * isn't worked out anew on each render.
 */
const none: readonly Skill[] = []

/**
 * Joins the list of skills, the name that is selected and the audits. The list and the sheet both
 * work on the same rows, and after a change the rows are asked for again instead of being patched
 * here.
 */
export function SkillsPage(): ReactNode {
  useLocale()
  const api = useHost(({ api }) => api)
  const activeId = useApp(({ activeId }) => activeId)
  const startNew = useApp(({ startNew }) => startNew)
  const toasts = useToastManager()
  const { value, blocked } = useSkills()
  const { selected } = useSkillSelection()
  const [search, setSearch] = useState('')
  const [adding, setAdding] = useState<AddMode | null>(null)

  const rows = value?.rows ?? none
  // Looked up by name in the current rows, so the sheet gets fresh data after each reading and
  // closes when the selected skill is no longer listed.
  const open = rows.find(({ name }) => name === selected)
  // Audits are read only for skills of the project, the person's own and the selected one,
  // whatever its group. The memo matters: useSkillAudits derives what it still wants from this
  // array, and a new array on each render would cancel and restart its reading.
  const audited = useMemo(
    () => rows.filter(({ group, name }) => group === 'project' || group === 'yours' || name === selected),
    [rows, selected],
  )
  const { auditOf, forget } = useSkillAudits(api, audited)

  // Forgetting comes with the notice because an audit is kept by name, enabled and path. An update
  // can leave all three as they were, and the old audit would then still count as current.
  function onChanged() {
    forget()
    notifySkillsChanged()
  }

  /** Answers whether it was done. */
  async function turn(skill: Skill, enabled: boolean): Promise<boolean> {
    const { name, label } = skill
    const { ok, problem } = await setSkillEnabled(api, name, enabled)
    // Sent after a refusal too, so that the list shows what holds now and not what was wished for.
    notifySkillsChanged()
    if (!ok) toasts.add({ title: problem ?? translateLive('skills.not_done') })
    else if (!enabled) {
      // Undo goes through turn again with true. That call skips this branch, so no second undo is
      // offered, but a failure still gets its toast.
      showUndoToast(toasts, translateLive('toast.off', { thing: label }), () => void turn(skill, true))
    }
    return ok
  }

  const createWithAgent = () => writeWithAgent(startNew, 'skill-creator')

  // A loaded value goes before blocked: a list that is already there stays, with its menu, when a
  // later reading fails. Without a value, the menu is disabled while loading and gone once
  // blocked, where the notice offers another try.
  return (
    <div className={styles.page} data-skills-page="">
      <div className={styles.top}>
        <CustomizePageHeader
          title={translate('customize.skills')}
          subtitle={translate('customize.skills.subtitle')}
          action={(value || !blocked) && <AddMenu disabled={!value} onAdd={setAdding} onCreate={createWithAgent} />}
        />
        <SearchField
          className={styles.search!}
          label={translate('skills.find')}
          placeholder={translate('skills.find')}
          value={search}
          onValueChange={setSearch}
        />
      </div>
      <StandingContextBudgetCard api={api} threadId={activeId} />
      {value ? (
        <>
          {value.warnings.length > 0 && <Notes warnings={value.warnings} />}
          <SkillGroups
            rows={rows}
            search={search}
            selected={selected}
            needsReview={(row) => skillNeedsReview(auditOf(row))}
            onSelect={({ name }) => selectSkill(name)}
            onSwitch={turn}
            onReset={() => setSearch('')}
          />
        </>
      ) : blocked ? (
        <Notice tone="warning" action={{ label: translate('action.try_again'), onPress: notifySkillsChanged }}>
          {translate('skills.blocked')}
        </Notice>
      ) : (
        <PageSkeleton />
      )}
      {open && <SkillDetail key={open.name} {...{ api, onChanged }} row={open} audit={auditOf(open)} />}
      {value && adding && (
        <AddSkillDialog
          api={api}
          directory={value.directory}
          start={adding}
          onClose={() => setAdding(null)}
          onInstalled={() => {
            // Closes the dialog first, then tells of the success and has both audits and list read
            // again.
            setAdding(null)
            toasts.add({ title: translate('skills.installed') })
            onChanged()
          }}
          onCreateWithAgent={createWithAgent}
        />
      )}
    </div>
  )
}

interface AddMenuProps {
  disabled: boolean
  onAdd(mode: AddMode): void
  onCreate(): void
}

/**
 * Two entries open the dialog, each in its own mode; the one for the agent goes to onCreate and
 * leaves the dialog closed.
 */
const AddMenu = ({ disabled, onAdd, onCreate }: AddMenuProps) => (
  <Menu
    align="end"
    trigger={
      <Button variant="primary" disabled={disabled}>
        {translate('skills.add')}
        <ChevronDownIcon size={12} />
      </Button>
    }
  >
    <MenuItem label={translate('skills.create_agent')} onClick={onCreate} />
    <MenuItem label={translate('skills.add.link')} onClick={() => onAdd('link')} />
    <MenuItem label={translate('skills.add.own')} onClick={() => onAdd('own')} />
  </Menu>
)

/**
 * Folded at first, with the number of warnings on the button. The text of a warning is also its
 * key, so it has to be unique in the list.
 */
function Notes({ warnings }: { warnings: readonly string[] }) {
  const [isOpen, setOpen] = useState(false)
  return (
    <div className={styles.notes}>
      <Button variant="ghost" className={styles.fold} aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        {isOpen ? translate('skills.notes_hide') : translatePlural('skills.notes', warnings.length)}
      </Button>
      {isOpen && warnings.map((warning) => <p key={warning}>{warning}</p>)}
    </div>
  )
}
