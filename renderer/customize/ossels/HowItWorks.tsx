/*
 * Draws the fields that say how a specialist works, from its name to its model and permissions. It
 * keeps no copy of the form: values come in through `form`, and each control hands the fields it
 * touches to `change`. Where somebody else has saved another text meanwhile, `others` brings it in
 * below the field concerned. The choices at the end turn "no choice" into a value of its own for
 * the select and back again for the form. Choosing an agent as the brain can bring up a further
 * choice, with the models of that agent.
 */
import { type ReactNode, type Ref, useEffect, useState } from 'react'
import {
  type AgentChoices,
  cachedAgentModels,
  loadExternalAgentOptions,
} from '#renderer/foundation/engine/agentOptions.ts'
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { TextArea } from '#renderer/kit/field/TextArea.tsx'
import { TextField } from '#renderer/kit/field/TextField.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Select, type SelectProps } from '#renderer/kit/pickers/select/Select.tsx'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import { clampPosture, PERMISSION_POSTURES, toPermissionPosture } from '#renderer/vuzez/crew/postures.ts'
import { IDENTITY_LIMITS } from '#renderer/vuzez/crew/registry.ts'
import { VuzezMark } from '#renderer/vuzez/look/VuzezMark.tsx'
import { crewBrainValue, useCrewBrainOptions } from './brains.ts'
import styles from './editor.module.css'
import { CREW_PRESETS, presetText } from './presets.ts'
import type { useSpecialistForm } from './useSpecialistForm.ts'

/**
 * Takes the types from the form's hook, so that a change there shows up here when types are
 * checked.
 */
interface HowItWorksProps extends Pick<ReturnType<typeof useSpecialistForm>, 'change' | 'others'> {
  form: VuzezIdentity
  isNew: boolean
  /**
   * Goes to the name field, which the dialog focuses when it opens and when the person goes on
   * writing.
   */
  nameRef: Ref<HTMLInputElement>
  /**
   * Stands below the choices; the editor puts its error there.
   */
  children?: ReactNode
}

export function HowItWorks({ form, isNew, nameRef, change, others, children }: HowItWorksProps): ReactNode {
  return (
    <div className={styles.works}>
      {isNew && <Examples {...{ form, change }} />}
      <TextField
        ref={nameRef}
        required
        maxLength={IDENTITY_LIMITS.name}
        label={translate('crew.name')}
        description={translate('crew.name_hint')}
        value={form.name}
        onValueChange={(name) => change({ name })}
      />
      <Other text={others.name} />
      <TextField
        maxLength={IDENTITY_LIMITS.purpose}
        label={translate('crew.purpose')}
        description={translate('crew.purpose_hint')}
        value={form.purpose}
        onValueChange={(purpose) => change({ purpose })}
      />
      <Other text={others.purpose} />
      <TextArea
        rows={6}
        maxLength={IDENTITY_LIMITS.instructions}
        label={translate('vuzez.instructions_label')}
        description={translate('vuzez.instructions_hint')}
        value={form.instructions ?? ''}
        onValueChange={(instructions) => change({ instructions })}
        data-vuzez-instructions-input=""
      />
      <Other text={others.instructions} />
      <div className={styles.choices}>
        <BrainChoice {...{ form, change }} />
        <PostureChoice {...{ form, change }} />
      </div>
      {children}
    </div>
  )
}

/** What is saved by now in place of that which the person has begun to change. */
const Other = ({ text }: { text: string | undefined }) =>
  text !== undefined && (
    <Notice tone="warning" announce={false} title={translate('crew.edit_other')}>
      <div className={styles.other}>{text}</div>
    </Notice>
  )

type Part = Pick<HowItWorksProps, 'form' | 'change'>

/**
 * A pressed example overwrites five fields in one change and leaves the brain as it was. Which one
 * counts as pressed is told by the instructions alone: another name keeps it pressed, while one
 * more letter in the instructions releases it.
 */
function Examples({ form, change }: Part) {
  return (
    <fieldset className={styles.examples} aria-label={translate('crew.presets.title')} data-vuzez-presets="">
      {CREW_PRESETS.map(({ key, color, permissionPosture, instructions }) => {
        // The name and purpose go into the form as words in the language of the moment, and stay
        // so if the language changes later. The instructions come from the preset untranslated.
        const name = translate(presetText(key, 'name'))
        const purpose = translate(presetText(key, 'purpose'))
        return (
          <Chip
            key={key}
            icon={<VuzezMark size={16} color={color} />}
            aria-pressed={form.instructions === instructions}
            onClick={() => change({ name, purpose, color, instructions, permissionPosture })}
            data-vuzez-preset={key}
          >
            {name}
          </Chip>
        )
      })}
    </fieldset>
  )
}

/** Stands for no choice: as the person has it set for all. */
const DEFAULT_CHOICE = '__default'

/**
 * The select carries the label for screen readers, so the visible one is hidden from them and
 * isn't read twice.
 */
function Choice({ label, ...select }: SelectProps) {
  return (
    <div className={styles.choice}>
      <span aria-hidden>{label}</span>
      <Select label={label} {...select} />
    </div>
  )
}

function BrainChoice({ form, change }: Part) {
  const offered = useCrewBrainOptions()
  const own = crewBrainValue(form)
  // An empty value means that no brain is chosen, which the default entry covers.
  const isOffered = own === '' || offered.some(({ value }) => value === own)
  const { model = null, providerId = null, externalAgentId: agent = null } = form
  // A saved brain that is no longer offered gets an entry of its own at the top. Otherwise the
  // select would hold a value that none of its entries has, and the person couldn't see what is
  // set. An agent "x" missing from the offer, for example, is listed as "x".
  const mine = { value: own, label: agent || model || own, model, providerId, externalAgentId: agent }
  const options = isOffered ? offered : [mine, ...offered]

  function choose(value: string) {
    // The default entry is added just for display and isn't in `options`, so choosing it finds
    // nothing and sets the three fields to null.
    const chosen = options.find((option) => option.value === value)
    const { model = null, providerId = null, externalAgentId = null } = chosen ?? {}
    // Writes the three together: going from an agent to a plain model must also clear the agent,
    // or both would stand in the form.
    change({ model, providerId, externalAgentId })
  }
  return (
    <>
      <Choice
        label={translate('vuzez.brain_label')}
        value={own || DEFAULT_CHOICE}
        options={[{ value: DEFAULT_CHOICE, label: translate('vuzez.brain_default') }, ...options]}
        onValueChange={choose}
        data-vuzez-brain-select=""
      />
      {agent && <AgentModelChoice {...{ agent, model, change }} />}
    </>
  )
}

interface AgentModelChoiceProps extends Pick<Part, 'change'> {
  agent: string
  model: string | null
}

/** Some agents offer several models. */
function AgentModelChoice({ agent, model, change }: AgentModelChoiceProps) {
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => state.workspace)
  // Keeps the agent beside its answer, so that after a switch the models of the former agent
  // aren't taken for those of the new one.
  const [asked, setAsked] = useState<{ agent: string; offer: AgentChoices | null } | null>(null)
  useEffect(() => {
    // Without a folder nothing is asked, and what is cached has to do.
    if (!folder) return
    let isOver = false
    // A failed request leaves `asked` as it was, so the choice goes on with what is cached. An
    // answer without an offer is stored as null.
    loadExternalAgentOptions(api, agent, folder).then(
      (answer) => isOver || setAsked({ agent, offer: answer.kind === 'offered' ? answer.model : null }),
      () => {},
    )
    // An answer that comes after a switch of agent or folder, or after closing, is dropped.
    return () => {
      isOver = true
    }
  }, [api, agent, folder])

  // An answer for this agent goes before the cache, even when it says that there is nothing to
  // choose.
  const offer = asked?.agent === agent ? asked.offer : cachedAgentModels(agent)
  // A model that is already set keeps the choice visible without an offer, so that the person can
  // still go back to the default.
  if (!offer && !model) return null
  const choices = offer?.choices.map(({ value, name }) => ({ value, label: name })) ?? []
  // With "b" set and just "a" and "c" offered this is false, and the list reads: default, b, a, c.
  const isOffered = !model || choices.some(({ value }) => value === model)
  return (
    <Choice
      label={translate('model.title')}
      value={model || DEFAULT_CHOICE}
      options={[
        { value: DEFAULT_CHOICE, label: translate('routines.form.model_default') },
        ...(isOffered ? [] : [{ value: model, label: model }]),
        ...choices,
      ]}
      onValueChange={(value) => change({ model: value === DEFAULT_CHOICE ? null : value })}
      data-vuzez-agent-model=""
    />
  )
}

function PostureChoice({ form, change }: Part) {
  function choose(value: string) {
    const permissionPosture = toPermissionPosture(value)
    const child = toPermissionPosture(form.childPosture)
    // A child posture is held to the new one in the same change, so the form doesn't keep a pair
    // that no longer fits. Where none is set, none is added.
    change({ permissionPosture, ...(child && { childPosture: clampPosture(permissionPosture, child) }) })
  }
  return (
    <Choice
      label={translate('vuzez.posture_label')}
      value={form.permissionPosture || DEFAULT_CHOICE}
      options={[
        { value: DEFAULT_CHOICE, label: translate('vuzez.brain_default') },
        ...PERMISSION_POSTURES.map((value) => ({ value, label: translate(`permission.${value}`) })),
      ]}
      onValueChange={choose}
      data-vuzez-posture-select=""
    />
  )
}
