/** When it runs, and where it reports. */
import { type ReactNode, type Ref, useId } from 'react'
import {
  describeRrule,
  hourChoices,
  planToRrule,
  rruleToPlan,
  type SchedulePlan,
  scheduleRepeats,
  shortTimeZoneName,
  timeChoices,
  WEEKDAY_CODES,
  weekdayName,
} from '#renderer/foundation/schedule/schedules.ts'
import { capitalized } from '#renderer/foundation/texts/names.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { TextField } from '#renderer/kit/field/TextField.tsx'
import { RoutinesIcon } from '#renderer/kit/icons/icons.ts'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'
import { useVuzezName } from '#renderer/routines/useDestinations.ts'
import { atHome, eachTime, placesFor } from './choices.ts'
import styles from './form.module.css'
import type { RoutineDraft } from './useRoutineDraft.ts'

interface ScheduleBlockProps {
  draft: RoutineDraft
  /**
   * Borrowed from the function's parameter, because the type itself isn't exported.
   */
  places: Parameters<typeof placesFor>[0]
  /**
   * Governs the button that switches between the two ways, not the field: a draft whose `isCustom`
   * is set shows the rule either way.
   */
  canWriteRule: boolean
  /**
   * Lets the form put the focus on an empty rule when somebody tries to save. It is attached while
   * the rule is written by hand, and empty otherwise.
   */
  ruleField: Ref<HTMLInputElement>
}

interface PickProps {
  label: string
  value: string
  options: readonly { value: string; label: string }[]
  onChange(value: string): void
  /** Behind what is chosen. */
  aside?: string
  /**
   * Becomes the end of a data attribute: 'time' gives `data-routine-time`.
   */
  marker: string
}

/**
 * The label and the aside are hidden from screen readers where they are seen, because the select
 * carries both in its own label; otherwise they would be read twice.
 */
function Pick({ label, value, options, onChange, aside, marker }: PickProps) {
  return (
    <div className={styles.pick}>
      <span aria-hidden>{label}</span>
      <div className={styles.value}>
        <Select
          label={aside ? `${label} (${aside})` : label}
          {...{ value, options }}
          onValueChange={onChange}
          {...{ [`data-routine-${marker}`]: '' }}
        />
        {aside && (
          <span aria-hidden className={styles.zone}>
            {aside}
          </span>
        )}
      </div>
    </div>
  )
}

export function ScheduleBlock({ draft, places, canWriteRule, ruleField }: ScheduleBlockProps): ReactNode {
  const titleId = useId()
  const { choices, choose } = draft
  const { plan, isCustom, rule } = choices

  // Switches between plan and rule without losing either. Going to the plan leaves `rule` as it is
  // in the draft, which is what lets the way back restore it.
  function toggle() {
    if (isCustom) return choose({ isCustom: false, plan: rruleToPlan(rule) })
    // Who has only looked at the simple one finds the own rule again.
    const simple = planToRrule(plan)
    // Say the hand-written rule R comes down to plan P. Back from an untouched P, both sides of
    // the comparison are the rule of P, so R is kept with all that P couldn't express. If the time
    // was changed meanwhile, the sides differ and the plan's rule replaces R. An empty R is
    // replaced as well.
    choose({ isCustom: true, rule: rule && planToRrule(rruleToPlan(rule)) === simple ? rule : simple })
  }
  // Each change writes just its own part to the draft. A field of the plan is laid over the whole
  // plan first, because `choose` replaces the plan as one piece.
  return (
    <section className={styles.block} aria-labelledby={titleId} data-routine-trigger="">
      <header>
        <RoutinesIcon />
        <h2 id={titleId}>{translate('routines.scheduled')}</h2>
        {canWriteRule && (
          <Button variant="ghost" data-size="compact" data-routine-rrule-toggle="" onClick={toggle}>
            {translate(isCustom ? 'routines.form.standard_schedule' : 'routines.form.custom_rule')}
          </Button>
        )}
      </header>
      <div className={`card ${styles.card}`}>
        {isCustom ? (
          <>
            <TextField
              ref={ruleField}
              mono
              label={translate('routines.form.rrule')}
              description={<span data-routine-when="">{describeRrule(rule)}</span>}
              value={rule}
              onValueChange={(rule) => choose({ rule })}
              data-routine-rrule=""
            />
            <hr />
          </>
        ) : (
          <PlanFields plan={plan} onChange={(more) => choose({ plan: { ...plan, ...more } })} />
        )}
        <Destination value={choices.destination} places={places} onChange={(destination) => choose({ destination })} />
      </div>
    </section>
  )
}

/**
 * Hands up the one field that changed. Fields that are out of sight keep their values, so a
 * weekday survives a change from weekly to another repeat and back.
 */
function PlanFields({ plan, onChange }: { plan: SchedulePlan; onChange(change: Partial<SchedulePlan>): void }) {
  // `hours` is a number, but the select knows strings: 4 goes in as '4' and comes back through
  // `Number`.
  const { repeat, day, time, hours } = plan
  return (
    <>
      <Pick
        marker="repeat"
        label={translate('routines.field.repeat')}
        value={repeat}
        options={scheduleRepeats.map((value) => ({ value, label: translate(`routines.repeat.${value}`) }))}
        onChange={(value) => onChange({ repeat: value as SchedulePlan['repeat'] })}
      />
      {repeat === 'weekly' && (
        <Pick
          marker="day"
          label={translate('routines.field.day')}
          value={day}
          options={WEEKDAY_CODES.map((value) => ({ value, label: capitalized(weekdayName(value)) }))}
          onChange={(value) => onChange({ day: value as SchedulePlan['day'] })}
        />
      )}
      {repeat === 'hours' ? (
        <Pick
          marker="hours"
          label={translate('routines.field.every')}
          value={`${hours}`}
          options={hourChoices(hours)}
          onChange={(value) => onChange({ hours: Number(value) })}
        />
      ) : (
        <Pick
          marker="time"
          label={translate('routines.form.at')}
          value={time}
          options={timeChoices(time)}
          onChange={(time) => onChange({ time })}
          aside={shortTimeZoneName()}
        />
      )}
    </>
  )
}

interface DestinationProps {
  value: string
  places: ScheduleBlockProps['places']
  onChange(value: string): void
}

/**
 * Offers a new conversation for each run, then the home one, then those that `placesFor` lets
 * through. The value is '', 'home' or the id of a conversation.
 */
function Destination({ value, places, onChange }: DestinationProps) {
  const name = useVuzezName()
  const { homeId, homeFits } = places
  const home = { value: atHome, label: translate('routines.where.home', { name }) }
  // Home is offered where its folder fits, and also to a routine that reports there already,
  // though the folder may not fit. `placesFor` leaves the home conversation out, so it isn't
  // listed twice.
  const options = [
    { value: eachTime, label: translate('routines.where.new') },
    ...(homeFits || value === homeId ? [home] : []),
    ...placesFor(places).map(({ id, title }) => ({
      value: id,
      label: title ? translate('routines.where.in', { title }) : translate('routines.where.other'),
    })),
  ]
  // A saved routine names home by its real id, while the menu has it as 'home'. With a `homeId` of
  // 'c7', the value 'c7' is shown as 'home'; the draft keeps 'c7' until the person chooses
  // something.
  const shown = value === homeId ? atHome : value
  // It goes on where it did, also when no list has that conversation any more.
  if (!options.some((option) => option.value === shown)) {
    // The select then has an option for its value, whatever that is, and saving without touching
    // the menu sends the same destination again.
    options.push({ value: shown, label: translate('routines.where.other') })
  }
  return (
    <Pick
      marker="destination"
      label={translate('routines.field.where')}
      value={shown}
      options={options}
      onChange={onChange}
    />
  )
}
