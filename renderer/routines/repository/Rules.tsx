/** What the Vuzez may do in a repository, for whom and for how much. */
import { type FormEvent, type ReactNode, useId, useState } from 'react'
import type { RepositoryChange } from '#renderer/foundation/maintainer/client.ts'
import type { MaintainerLevel, MaintainerRepository } from '#renderer/foundation/maintainer/records.ts'
import { maintainerLevels } from '#renderer/foundation/maintainer/records.ts'
import { whenText } from '#renderer/foundation/schedule/schedules.ts'
import { formatDollars } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { Input } from '#renderer/kit/field/Input.tsx'
import fields from '#renderer/kit/field/fields.module.css'
import { CloseIcon } from '#renderer/kit/icons/icons.ts'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'
import { Meter } from '#renderer/kit/slider/Meter.tsx'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import page from '#renderer/routines/page/routines.module.css'
import { useVuzezName } from '#renderer/routines/useDestinations.ts'
import { handsFocusWithin } from '#renderer/shell/pieces/settings/handFocus.ts'
import { setRoutinesAsk } from '#renderer/shell/stores/routines.ts'
import styles from './repository.module.css'
import { activityWords, isNewLogin, spentOf, uniqueLogins } from './words.ts'

/** Answers whether it was done. */
export type ChangeRepository = (changeOf: (now: MaintainerRepository) => RepositoryChange) => Promise<boolean>

interface BlockProps {
  title: string
  aside?: ReactNode
  children: ReactNode
  data: Readonly<Record<`data-${string}`, string>>
}

/**
 * Frame shared by the blocks of this page: a section named by its own heading, with an optional
 * control beside it. The id comes from useId, so several blocks can stand on one page and
 * aria-labelledby still points each section at its own title. The data attributes are spread onto
 * the section itself, which lets a selector find the block from outside.
 */
function Block({ title, aside, children, data }: BlockProps) {
  const titleId = useId()
  return (
    <section className={page.section} aria-labelledby={titleId} {...data}>
      <header>
        <h2 id={titleId}>{title}</h2>
        {aside}
      </header>
      {children}
    </section>
  )
}

/**
 * The meter's value is capped at the day limit while its text keeps the real amounts: with 25
 * spent of 20 the bar is full at 20 and the words still say 25 of 20. A day limit of 0 would leave
 * the bar without a range, so max falls back to 1; the value is then 0 and the tone is danger,
 * because 0 spent already reaches 0. The button only asks for the limit form; nothing is saved
 * from here.
 */
export function Spending({ repository }: { repository: MaintainerRepository }): ReactNode {
  const name = useVuzezName()
  const { id, limit, spentTodayUsd: spent } = repository
  // An empty changedBy drops the whole line about who set the limit and when, so changedAt is put
  // into words only together with a name.
  const { perTicketUsd, perDayUsd, changedBy, changedAt } = limit
  const now = { ticket: formatDollars(perTicketUsd), day: formatDollars(perDayUsd), name }
  return (
    <Block
      title={translate('maintainer.spending')}
      aside={
        <Button
          variant="ghost"
          data-size="compact"
          data-limit-open=""
          onClick={() => setRoutinesAsk({ kind: 'limit', repoId: id })}
        >
          {translate('maintainer.limit_change')}
        </Button>
      }
      data={{ 'data-spending': '' }}
    >
      <Meter
        label={translate('maintainer.today')}
        value={Math.min(spent, perDayUsd)}
        max={perDayUsd || 1}
        valueText={spentOf(spent, perDayUsd)}
        tone={spent >= perDayUsd ? 'danger' : 'default'}
      />
      <p className={page.remark} data-limit-line="">
        {translate('maintainer.limit_now', now)}
      </p>
      {changedBy && (
        <p className={page.remark}>
          {translate('maintainer.limit_changed', { name: changedBy, when: whenText(changedAt) })}
        </p>
      )}
    </Block>
  )
}

/**
 * Has to agree with the pattern in isNewLogin, which takes one first character and up to 38 more.
 * A shorter limit here would cut off logins that the pattern accepts.
 */
const longestLogin = 39
/**
 * Made once outside the component, so React gets the same ref function on every render and doesn't
 * detach and attach it again for each row.
 */
const handsFocusOn = handsFocusWithin('[data-allowed]')

/**
 * The last login can't be removed: its button is disabled once the list has one entry. That count
 * is taken after duplicates are dropped, so one account written twice also counts as the last.
 */
export function AllowedPeople({
  allowed,
  change,
}: {
  allowed: readonly string[]
  change: ChangeRepository
}): ReactNode {
  const [text, setText] = useState('')
  const [busy, setBusy] = useState(false)
  // Also keeps the row keys apart, since the login itself is the key and a repeated one would
  // clash.
  const logins = uniqueLogins(allowed)
  const login = text.trim()
  // Judged on the trimmed text, so blanks around a login don't matter. It is false while an
  // addition is under way, which keeps a second submit from sending the same login again.
  const isReady = isNewLogin(login, logins) && !busy

  // Hands over a function of the repository as it is when the change is made, not the list this
  // render was given. Two quick removals from a list of three thus leave one login; built from the
  // rendered list, the second would bring the first one back. Upper and lower case are ignored, as
  // in uniqueLogins.
  const remove = (gone: string) =>
    change((now) => ({ allowed: uniqueLogins(now.allowed).filter((one) => one.toLowerCase() !== gone.toLowerCase()) }))

  async function add(event: FormEvent) {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault()
    if (!isReady) return
    setBusy(true)
    // The login is appended to the list as it stands by then, and uniqueLogins drops it if the
    // same account has been added in the meantime.
    const isDone = await change((now) => ({ allowed: uniqueLogins([...now.allowed, login]) }))
    setBusy(false)
    // After a refusal the text stays in the field, so the person can try again without typing it
    // anew.
    if (isDone) setText('')
  }

  return (
    <Block title={translate('maintainer.allowed')} data={{ 'data-allowed': '' }}>
      <p className={page.remark}>{translate('maintainer.allowed_line')}</p>
      <ul className={styles.logins}>
        {logins.map((login) => (
          <li key={login} ref={handsFocusOn} data-login={login}>
            <Chip>
              <span className="cut">{login}</span>
              <IconButton
                label={translate('maintainer.remove_login', { name: login })}
                icon={<CloseIcon size={11} />}
                disabled={logins.length === 1}
                onClick={() => void remove(login)}
              />
            </Chip>
          </li>
        ))}
      </ul>
      <form className={styles.joined} onSubmit={(event) => void add(event)}>
        <Input
          className={fields.box}
          data-mono=""
          aria-label={translate('maintainer.add_login')}
          placeholder={translate('maintainer.add_login_hint')}
          maxLength={longestLogin}
          readOnly={busy}
          value={text}
          onValueChange={(text) => setText(text)}
          data-add-login=""
        />
        <Button type="submit" disabled={!isReady} loading={busy} data-add-login-save="">
          {translate('maintainer.add')}
        </Button>
      </form>
    </Block>
  )
}

interface ActivitiesProps {
  levels: MaintainerRepository['levels']
  change: ChangeRepository
}

/**
 * An activity without a level of its own is shown as off. Picking a level sends an object with
 * that one activity in it, so the change needs nothing from the current repository and ignores it.
 * The name beside each picker is hidden from screen readers because the picker carries the same
 * label.
 */
export function Activities({ levels, change }: ActivitiesProps): ReactNode {
  const options = maintainerLevels.map((value) => ({ value, label: translate(`maintainer.level.${value}`) }))
  return (
    <Block title={translate('maintainer.activities')} data={{ 'data-activities': '' }}>
      <ul className={styles.activities}>
        {activityWords.map(({ activity, name, line }) => (
          <li key={activity} data-activity={activity}>
            <span aria-hidden>{translate(name)}</span>
            <Select
              label={translate(name)}
              value={levels[activity] ?? 'off'}
              options={options}
              onValueChange={(level) => void change(() => ({ levels: { [activity]: level as MaintainerLevel } }))}
            />
            <p>{translate(line)}</p>
          </li>
        ))}
      </ul>
    </Block>
  )
}
