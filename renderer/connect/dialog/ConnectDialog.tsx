/*
 * Shows one step of connecting at a time inside a modal dialog. The flow, made once for each
 * dialog, holds the step and the lists in a store; the components here read that store and hand
 * what the person does back to the flow, which moves to another step. The request is passed to the
 * flow after the first render and also decides whether there is a way back and whether an agent
 * can be chosen. Unmounting tells the flow to leave.
 */
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { useStore } from 'zustand'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { ExternalAgent } from '#core/engine/externalAgents.ts'
import { AgentDetail } from '#renderer/connect/agents/AgentDetail.tsx'
import { KeyForm } from '#renderer/connect/key/KeyForm.tsx'
import { ProviderList } from '#renderer/connect/providers/ProviderList.tsx'
import { VariantList } from '#renderer/connect/providers/VariantList.tsx'
import { Glyph, Onward, Row } from '#renderer/connect/rows.tsx'
import { BrowserSignInStep } from '#renderer/connect/signIn/BrowserSignInStep.tsx'
import { modelChoice } from '#renderer/foundation/engine/modelChoice.ts'
import { providerDisplayName } from '#renderer/foundation/engine/providerModels.ts'
import { routeIdOf } from '#renderer/foundation/engine/providerRules.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { closeConnect, type ConnectRequest } from '#renderer/foundation/routes/connect.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { ArrowLeftIcon, GlobeIcon, KeyIcon } from '#renderer/kit/icons/icons.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { type ConnectFlow, createConnectFlow } from './flow.ts'
import { ModelStep } from './ModelStep.tsx'
import { ConnectLoading, Problem } from './pieces.tsx'
import { firstFocus, Step } from './Step.tsx'
import { canGoBack, stepTitle } from './steps.ts'

interface ConnectDialogProps {
  api: HostApi
  request: ConnectRequest
  /** The folder that the window shows. */
  workspace: string | null
}

export function ConnectDialog({ api, request, workspace }: ConnectDialogProps): ReactNode {
  useLocale()
  const toasts = useToastManager()
  // Built by the first render only: a later api or workspace does not reach this flow. Another
  // folder therefore needs another dialog.
  const [flow] = useState(() => createConnectFlow({ api, workspace, toasts }))
  // Runs again when the request is another object, so the same flow can be asked anew.
  useEffect(() => flow.ask(request), [flow, request])
  // Hands leave over as the cleanup, so it runs when the dialog goes and not when it comes. It is
  // called without its flow, as is back below.
  useEffect(() => flow.leave, [flow])
  const step = useStore(flow.store, (state) => state.step)
  // Wraps only the step, so the search for the first focus passes over the title and the back
  // button.
  const body = useRef<HTMLDivElement>(null)

  return (
    <ModalDialog
      open
      onOpenChange={(isOpen) => isOpen || closeConnect()}
      title={<span data-connect-title="">{stepTitle(step)}</span>}
      closeLabel={translate('action.close')}
      initialFocus={() => firstFocus(body.current)}
      lead={
        canGoBack(step, request) && (
          <IconButton
            label={translate('connect.back')}
            icon={<ArrowLeftIcon size={16} />}
            data-connect-back=""
            onClick={flow.back}
          />
        )
      }
    >
      <div ref={body} data-connect-step={step.kind}>
        <StepBody {...{ api, request, flow }} />
      </div>
    </ModalDialog>
  )
}

interface StepBodyProps {
  api: HostApi
  request: ConnectRequest
  flow: ConnectFlow
}

function StepBody({ api, request, flow }: StepBodyProps): ReactNode {
  // Takes the whole state, so a change to any part of the store renders the step again.
  const { step, current } = useStore(flow.store)
  switch (step.kind) {
    case 'list':
      return <ListStep flow={flow} />
    case 'variants':
      return <VariantList key={step.group.name} group={step.group} current={current} onPick={flow.pick} />
    case 'methods':
      return (
        <Step>
          <div>
            <Row
              mark={<Glyph icon={KeyIcon} />}
              name={translate('connect.method.key')}
              end={<Onward />}
              onClick={() => flow.enterKey(step.provider)}
            />
            <Row
              mark={<Glyph icon={GlobeIcon} />}
              name={translate('connect.method.browser', { provider: providerDisplayName(step.provider) })}
              end={<Onward />}
              onClick={() => flow.startBrowserSignIn(step.provider)}
            />
          </div>
        </Step>
      )
    // The key by route gives each provider a form of its own. Without it, React could keep the
    // form, and with it a half-typed key, when the step changes to another provider.
    case 'key':
      return (
        <KeyForm
          key={routeIdOf(step.provider)}
          provider={step.provider}
          api={api}
          initialKey={step.initialKey}
          onSaved={(outcome) => flow.finishConnect(step.provider, outcome)}
        />
      )
    case 'browser':
      return (
        <BrowserSignInStep
          api={api}
          step={step}
          onRetry={() => flow.startBrowserSignIn(step.provider)}
          onCancel={flow.back}
        />
      )
    case 'local':
      // The same step serves for waiting and for asking the person to start the server; busy tells
      // which.
      return step.busy ? (
        <ConnectLoading word={translate('connect.loading_models')} rows={2} />
      ) : (
        <Problem
          text={translate('connect.start_local', { provider: providerDisplayName(step.provider) })}
          onRetry={() => flow.checkLocal(step.provider)}
        />
      )
    case 'models':
      return (
        <ModelStep
          key={routeIdOf(step.provider)}
          provider={step.provider}
          forNow={step.forNow}
          onChoose={(model) => flow.choose(step.provider, model)}
          {...{ api, request }}
        />
      )
    case 'agent':
      // Where choiceOf gives undefined, the agent is shown without a way to use it.
      return <AgentDetail api={api} service={step.service} onUse={choiceOf(step.service, request)} />
  }
}

function ListStep({ flow }: { flow: ConnectFlow }) {
  // While providers is null they have not been read; an empty list is already an answer and goes
  // to ProviderList.
  const { providers, current, agents, hasFailed } = useStore(flow.store)
  const failure = hasFailed && <Problem text={translate('connect.error.providers')} onRetry={() => void flow.read()} />
  // With nothing at all to list, the failure or the loading takes up the whole step. Agents alone
  // are enough for the list, and then the same message stands inside it.
  if (!providers && agents.length === 0) {
    return failure || <ConnectLoading word={translate('connect.loading_providers')} />
  }
  return (
    <ProviderList
      providers={providers ?? []}
      current={current}
      services={agents}
      onPick={flow.pick}
      onGroup={flow.openGroup}
      onPasteKey={flow.paste}
      onAgent={flow.openAgent}
    >
      {failure || (!providers && <ConnectLoading word={translate('connect.loading_providers')} />)}
    </ProviderList>
  )
}

/** An agent is chosen for conversations that begin here from now on; one that runs keeps whom it has. */
function choiceOf({ id, name, version, runnable }: ExternalAgent, { threadId }: ConnectRequest) {
  // Three things rule the choice out: a host that is not on this computer, a request about a
  // conversation that exists already, and an agent that cannot run.
  if (!HOST_CAN.thisComputer || threadId || !runnable) return undefined
  return () => {
    modelChoice.setAgent({ id, name, version })
    closeConnect()
  }
}
