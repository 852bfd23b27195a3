import type { ReactNode } from 'react'
import type { EngineProvider } from '#core/engine/providers.ts'
import { ConnectedTick, Onward, Row } from '#renderer/connect/rows.tsx'
import { providerDisplayName } from '#renderer/foundation/engine/providerModels.ts'
import {
  credentialSourceLine,
  isProviderConnected,
  isProviderPickable,
  routeIdOf,
  splitProviderName,
} from '#renderer/foundation/engine/providerRules.ts'
import { brandKeyFor } from '#renderer/foundation/page/brands.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { BrandMark } from '#renderer/kit/marks/BrandMark.tsx'
import { brandKindOf } from '#renderer/kit/marks/brandGlyphs.ts'
import type { ProviderGroup } from './groups.ts'

interface ProviderMarkProps {
  provider: EngineProvider
  name?: string
  /** In px. */
  size?: number
}

export const ProviderMark = ({
  provider,
  name = providerDisplayName(provider),
  size,
}: ProviderMarkProps): ReactNode => (
  <BrandMark
    size={size}
    name={name}
    service={brandKeyFor(name, routeIdOf(provider), provider.id)}
    kind={brandKindOf(provider.id)}
  />
)

interface ProviderRowProps {
  provider: EngineProvider
  current: string | null
  label?: string
  onPick(provider: EngineProvider): void
}

export function ProviderRow({ provider, current, label, onPick }: ProviderRowProps): ReactNode {
  const isSignedOut = provider.credentialState === 'login_required'
  return (
    <Row
      data-provider={provider.id}
      mark={<ProviderMark provider={provider} />}
      name={label ?? providerDisplayName(provider)}
      line={credentialSourceLine(provider) ?? (isSignedOut ? translate('connect.sign_in') : null)}
      end={isProviderConnected(provider, current) && <ConnectedTick />}
      unavailable={!isProviderPickable(provider, current)}
      onClick={() => onPick(provider)}
    />
  )
}

interface ProviderGroupRowProps extends Omit<ProviderRowProps, 'provider' | 'label'> {
  group: ProviderGroup
  onGroup(group: ProviderGroup): void
}

/** One provider, or several forms of one, which are on the next page. */
export function ProviderGroupRow({ group, current, onPick, onGroup }: ProviderGroupRowProps): ReactNode {
  const { name, members } = group
  const [first] = members
  if (members.length === 1) return <ProviderRow provider={first!} {...{ current, onPick }} />
  const plain = members.find((provider) => splitProviderName(provider).detail === null) ?? first!
  return (
    <Row
      data-group={name}
      mark={<ProviderMark provider={plain} name={name} />}
      name={name}
      end={
        <>
          {members.some((provider) => isProviderConnected(provider, current)) && <ConnectedTick />}
          <Onward />
        </>
      }
      unavailable={!members.some((provider) => isProviderPickable(provider, current))}
      onClick={() => onGroup(group)}
    />
  )
}
