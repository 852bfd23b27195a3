/** The pill that says where the next conversation runs, and the list to choose from. */
import { type KeyboardEvent, type ReactNode, useRef, useState } from 'react'
import { useStore } from 'zustand'
import type { HomeProject } from '#renderer/composer/home/slots.ts'
import pill from '#renderer/composer/permissions/pill.module.css'
import type { CloudEnvironment } from '#renderer/foundation/cloud/environmentRecords.ts'
import { useCloudLaunchClosed, usePlaces } from '#renderer/foundation/cloud/stores.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Input } from '#renderer/kit/field/Input.tsx'
import fields from '#renderer/kit/field/fields.module.css'
import {
  CheckIcon,
  ChevronDownIcon,
  CloudIcon,
  GitBranchIcon,
  MonitorIcon,
  SettingsIcon,
  WarningIcon,
} from '#renderer/kit/icons/icons.ts'
import { PopoverContentPart, PopoverRoot, PopoverTrigger } from '#renderer/kit/popover/popoverParts.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import { Tooltip } from '#renderer/kit/tooltip/Tooltip.tsx'
import { SignInAskPopover } from '#renderer/shell/signIn/signInAsk.ts'
import { hasEnvironmentsSheet, openEnvironmentsSheet } from '#renderer/shell/stores/environmentsSheet.ts'
import {
  cloudPlace,
  defaultCloudEnvironment,
  NewSessionPlaceStore,
  offeredIn,
  setNewSessionPlace,
  thisComputerName,
  useStartPlace,
} from './startPlace.ts'
import styles from './where.module.css'

interface WherePickerProps {
  size?: 'default' | 'chip'
  project?: HomeProject | undefined
}

/**
 * Pill and list both get the place from useStartPlace, so they agree on what is chosen. A press in
 * the list writes to the shared store, and the pill follows from there. The sign-in question
 * stands beside the popover, not in it, because the list closes before the question opens.
 */
export function WherePicker({ size = 'default', project }: WherePickerProps): ReactNode {
  // The result is dropped: the call is there so that the words from translate are drawn anew when
  // the language changes.
  useLocale()
  const start = useStartPlace(project)
  const isSignedIn = useHost(({ state }) => state.account.signedIn && state.account.person !== null)
  const places = usePlaces((state) => state)
  const isClosed = useCloudLaunchClosed()
  // The sign-in question is anchored to this button, since the row that asked for it goes away
  // with the list.
  const trigger = useRef<HTMLButtonElement>(null)
  const [isOpen, setOpen] = useState(false)
  const [isAsking, setAsking] = useState(false)

  // The same condition as in startPlaceFor and in PlaceList: a project runs in the cloud, so this
  // computer is no choice for it. The three have to change together.
  const isHere = HOST_CAN.thisComputer && !project
  // A null list means that the cloud hasn't answered yet, is out of reach or is gated. An empty
  // list is an answer.
  const isUnknown = !isHere && places.cloud === null
  // Where this computer is a choice, or the list is still unknown, the pill stays. Otherwise a
  // false start.places can come just from nobody being signed in, and then there is nothing to
  // pick. The hooks stand above this return because they have to run on each drawing.
  if (!HOST_CAN.platform || (!start.places && !isHere && !isUnknown)) return null

  // Goes from the surest name to the vaguest: a known environment, this computer, a chosen place
  // that isn't offered, and last the words for having no answer. The order matters, as the later
  // steps rely on the earlier ones having returned.
  function nameOfPlace(): string {
    const { place, environment } = start
    // The usual environment goes by the general cloud name, another by its own. With boat and pier
    // offered and pier as the default, pier shows the cloud name and boat shows "boat".
    if (environment) return environment.id === usual?.id ? translate('where.cloud_name') : environment.name
    if (place === 'this-mac') return thisComputerName()
    // The list is known, yet the chosen place isn't in what is offered, for instance "cloud:gone"
    // after its environment was deleted.
    if (place && places.cloud) return translate('environments.status_unavailable')
    // Either nothing is offered and nothing chosen, or this computer could be used while a chosen
    // cloud place still waits for its list.
    if (!isUnknown) return translate('placement.where')
    // Reconnecting is said just when being offline is the sole reason for the missing list. With a
    // gate or a closed cloud, a connection alone wouldn't bring it back.
    const isAway = isSignedIn && places.offline && isClosed !== true && places.gate === null
    return translate(isAway ? 'state.reconnecting' : 'where.cloud_name')
  }
  // Has to be set before nameOfPlace is called on the next line, since that function reads it.
  const usual = defaultCloudEnvironment(offeredIn(places, isClosed), places.defaultId, project)
  const name = nameOfPlace()
  // Goes by the place and not by the environment, so a chosen cloud place keeps its cloud even
  // while its environment can't be found.
  const Icon = start.place?.startsWith('cloud:') ? CloudIcon : MonitorIcon

  return (
    <>
      <PopoverRoot open={isOpen} onOpenChange={setOpen}>
        <Tooltip label={translate('where.runs_in')}>
          <PopoverTrigger
            ref={trigger}
            className={pill.pill}
            aria-label={translate('common.pair', { a: translate('where.runs_in'), b: name })}
            data-where=""
            data-size={size === 'chip' ? size : undefined}
          >
            <Icon size={size === 'chip' ? 14 : 16} />
            <span className="cut" data-where-name="">
              {name}
            </span>
            <ChevronDownIcon size={12} className={pill.chevron} />
          </PopoverTrigger>
        </Tooltip>
        <PopoverContentPart
          className={joinClasses(classes.overlay, classes.anchored, styles.where)}
          align="start"
          sideOffset={8}
          aria-label={translate('placement.where')}
          data-where-sheet=""
        >
          <PlaceList project={project} onClose={() => setOpen(false)} onSignIn={() => setAsking(true)} />
        </PopoverContentPart>
      </PopoverRoot>
      {isAsking && (
        <SignInAskPopover
          open
          onOpenChange={setAsking}
          anchor={trigger.current}
          title={translate('where.cloud')}
          body={translate('where.cloud_why')}
          onSignedIn={() => (hasEnvironmentsSheet() ? openEnvironmentsSheet('new') : setOpen(true))}
        />
      )}
    </>
  )
}

interface PlaceListProps {
  project: HomeProject | undefined
  onClose(): void
  onSignIn(): void
}

/**
 * Rows come in a fixed order: this computer, the usual environment, the others, then one row that
 * offers to create an environment or to sign in. Below them stand the state of the cloud, the
 * branch field and the way to the environments sheet, as far as they apply.
 */
function PlaceList({ project, onClose, onSignIn }: PlaceListProps) {
  const start = useStartPlace(project)
  const isSignedIn = useHost(({ state }) => state.account.signedIn && state.account.person !== null)
  const places = usePlaces((state) => state)
  const isClosed = useCloudLaunchClosed()
  const offered = offeredIn(places, isClosed)
  const usual = defaultCloudEnvironment(offered, places.defaultId, project)
  // Comparing the objects is enough, because defaultCloudEnvironment returns an element of this
  // very list. With boat and pier offered and pier usual, boat is left.
  const others = offered.filter((one) => one !== usual)
  const hasSheet = hasEnvironmentsSheet()
  // The branch field needs an offered environment with a repository. A chosen place that is no
  // longer offered matches nothing here and gets no field.
  const hasRepository = offered.some((one) => cloudPlace(one) === start.place && one.repositories.length > 0)

  // Closes the list first, so that what opens next doesn't open under it. The act is called
  // without arguments, which keeps the click event out of functions such as openEnvironmentsSheet
  // that take an optional one.
  const leave = (act: () => void) => () => {
    onClose()
    act()
  }
  // The tick follows the place that is in force, so the usual one is ticked even before anybody
  // has chosen. A press passes no branch, which drops one typed earlier.
  const choice = (place: string) => ({
    checked: start.place === place,
    'data-where-choice': place,
    onClick: leave(() => setNewSessionPlace(place)),
  })
  const cloudChoice = (one: CloudEnvironment) => {
    const place = cloudPlace(one)
    // There the person may want another branch.
    const stays = one.repositories.length > 0
    // The later onClick replaces the closing one from choice. An environment with one repository
    // keeps the list open for the branch field; with none, the spread of false adds nothing and
    // the list closes.
    return { ...choice(place), ...(stays && { onClick: () => setNewSessionPlace(place) }) }
  }

  return (
    <>
      {/* biome-ignore lint/a11y/useSemanticElements: nothing in it belongs to a form */}
      <div role="group" aria-label={translate('placement.where')} onKeyDown={placeListKeys}>
        {HOST_CAN.thisComputer && !project && (
          <PlaceRow
            {...choice('this-mac')}
            icon={<MonitorIcon />}
            title={thisComputerName()}
            detail={translate('where.this_mac_subtitle')}
          />
        )}
        {usual && (
          <PlaceRow
            {...cloudChoice(usual)}
            icon={<CloudIcon />}
            title={translate('where.cloud_name')}
            detail={translate('common.pair', { a: translate('where.cloud_general_subtitle'), b: usual.name })}
          />
        )}
        {others.map((one) => (
          <PlaceRow
            key={one.id}
            {...cloudChoice(one)}
            icon={<CloudIcon />}
            title={one.name}
            detail={one.repositories.map(({ repo }) => repo).join(', ') || translate('where.cloud_subtitle')}
          />
        ))}
        {isSignedIn && !usual && places.canCreate && isClosed !== true && hasSheet && (
          <PlaceRow
            icon={<CloudIcon />}
            title={translate('where.cloud_name')}
            detail={translate('where.none_saved')}
            trail={translate('environments.new')}
            data-where-cloud=""
            onClick={leave(() => openEnvironmentsSheet('new'))}
          />
        )}
        {!isSignedIn && (
          <PlaceRow
            icon={<CloudIcon />}
            title={translate('where.cloud_name')}
            detail={translate('where.cloud_general_subtitle')}
            trail={translate('signin.sign_in')}
            data-where-cloud=""
            onClick={leave(onSignIn)}
          />
        )}
      </div>
      {isSignedIn && <CloudState isClosed={isClosed} hasNone={!usual} hasProject={project !== undefined} />}
      {start.place && hasRepository && <Branch key={start.place} place={start.place} branch={start.branch} />}
      {isSignedIn && hasSheet && (
        <div className={styles.part}>
          <button type="button" className={styles.manage} data-where-manage="" onClick={leave(openEnvironmentsSheet)}>
            <SettingsIcon />
            {translate('where.manage')}
          </button>
        </div>
      )}
    </>
  )
}

/** Why there is nothing to choose in the cloud. */
function CloudState({
  isClosed,
  hasNone,
  hasProject,
}: {
  /**
   * Null means that it isn't known; just true brings the closed note.
   */
  isClosed: boolean | null
  /**
   * Also true while the cloud is closed, because offeredIn then returns an empty list.
   */
  hasNone: boolean
  hasProject: boolean
}) {
  const { cloud, gate, offline, canCreate } = usePlaces((state) => state)
  if (cloud === null) {
    // The first reason that applies is told: a gate before being offline, and loading when neither
    // holds.
    const [kind, text] = gate
      ? (['gate', `environments.gate.${gate}`] as const)
      : offline
        ? (['offline', 'env.unreachable'] as const)
        : (['loading', 'composer.menu_loading'] as const)
    return (
      <p role="status" className={styles.note} data-where-fallback={kind}>
        {kind === 'offline' && <WarningIcon size={14} />}
        {translate(text)}
      </p>
    )
  }
  // This doesn't swallow the closed note below, since a closed cloud offers nothing and hasNone is
  // true then.
  if (!hasNone) return null
  if (isClosed) {
    return (
      <p role="status" className={styles.note} data-where-closed="">
        {translate(hasProject ? 'environments.gate.closed_project' : 'environments.gate.closed')}
      </p>
    )
  }
  // Whoever can create an environment already has a row in the list with these same words, so the
  // note would say it twice.
  return canCreate && hasEnvironmentsSheet() ? null : <p className={styles.note}>{translate('where.none_saved')}</p>
}

/**
 * Each change of the text goes straight into the store, together with the place. PlaceList keys
 * this by place, so another environment gets a fresh field.
 */
function Branch({ place, branch }: { place: string; branch: string | null }) {
  // The raw text is read from the store because start.branch is trimmed and falls back to the
  // project's branch. A field cleared to "" stays empty here, where start.branch might already say
  // "main" again; a space just typed stays too.
  const typed = useStore(NewSessionPlaceStore, (chosen) => (chosen.place === place ? chosen.branch : null))
  return (
    <div className={joinClasses(styles.part, styles.branch)}>
      <GitBranchIcon />
      <Input
        className={fields.box}
        aria-label={translate('where.branch')}
        placeholder={translate('where.branch_default')}
        spellCheck={false}
        value={typed ?? branch ?? ''}
        onValueChange={(text) => setNewSessionPlace(place, text)}
        data-where-branch=""
      />
    </div>
  )
}

interface PlaceRowProps {
  icon: ReactNode
  title: string
  detail: string
  /**
   * Left out for rows that do something instead of choosing a place; aria-pressed is then absent,
   * and the button isn't announced as a toggle.
   */
  checked?: boolean
  /** A word for what the press does, in place of the tick. */
  trail?: string
  onClick(): void
  /**
   * Lets the data marks pass through the rest props onto the button.
   */
  [mark: `data-${string}`]: string
}

/**
 * The rest props hold the click and the marks. The data-place-row mark is what placeListKeys looks
 * for, so a row without it would be skipped by the arrows.
 */
function PlaceRow({ icon, title, detail, checked, trail, ...button }: PlaceRowProps) {
  return (
    <button type="button" className={styles.row} aria-pressed={checked} data-place-row="" {...button}>
      {icon}
      <span className="cut">{title}</span>
      {(trail || checked) && <span className={styles.end}>{trail ?? <CheckIcon size={14} />}</span>}
      <small className="cut">{detail}</small>
    </button>
  )
}

/** The arrows go through the rows, round and round. */
function placeListKeys(event: KeyboardEvent<HTMLElement>) {
  // Read anew at each press, because rows come and go with the cloud's list and with signing in.
  const rows = [...event.currentTarget.querySelectorAll<HTMLElement>('[data-place-row]')]
  const at = rows.indexOf(document.activeElement as HTMLElement)
  // Without a focused row at is -1: down then gives 0, the first row, and up has to be set to -1,
  // the last, since -1 - 1 would miss it.
  const steps: Record<string, number> = { ArrowDown: at + 1, ArrowUp: at < 0 ? -1 : at - 1, Home: 0, End: -1 }
  const to = steps[event.key]
  // Other keys such as Tab and Enter keep their own effect. The test is against undefined because
  // 0 is a valid target.
  if (to === undefined || rows.length === 0) return
  event.preventDefault()
  // With three rows, down from the last gives 3 % 3 = 0, the first; up from the first gives -1 % 3
  // = -1, which at() counts from the end.
  rows.at(to % rows.length)?.focus()
}
