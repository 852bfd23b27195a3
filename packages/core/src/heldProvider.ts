/** Signing somebody in to a server of tools: what we say of ourselves there, and what becomes known on the way. */
import type {
  OAuthClientMetadata,
  OAuthClientProvider,
  OAuthDiscoveryState,
  StoredOAuthClientInformation,
  StoredOAuthTokens,
} from '@modelcontextprotocol/client'

export interface Held {
  state: string
  verifier: string
  client?: StoredOAuthClientInformation | undefined
  tokens?: StoredOAuthTokens | undefined
  discovery?: OAuthDiscoveryState | undefined
}

export const aboutUs = (redirect: string): OAuthClientMetadata => ({
  client_name: 'Ridavuz',
  redirect_uris: [redirect],
  grant_types: ['authorization_code', 'refresh_token'],
  response_types: ['code'],
  token_endpoint_auth_method: 'none',
})

/** `show` gets the page on which the person says yes. */
export const heldProvider = (
  held: Held,
  redirectUrl: string,
  show: OAuthClientProvider['redirectToAuthorization'],
): OAuthClientProvider => ({
  redirectUrl,
  clientMetadata: aboutUs(redirectUrl),
  sdkLogger: {},
  state: () => held.state,
  clientInformation: () => held.client,
  saveClientInformation: (made) => void (held.client = made),
  tokens: () => held.tokens,
  saveTokens: (made) => void (held.tokens = made),
  codeVerifier: () => held.verifier,
  saveCodeVerifier: (made) => void (held.verifier = made),
  discoveryState: () => held.discovery,
  saveDiscoveryState: (made) => void (held.discovery = made),
  invalidateCredentials(what) {
    if (what === 'all' || what === 'tokens') held.tokens = undefined
    if (what === 'all' || what === 'client') held.client = undefined
  },
  redirectToAuthorization: show,
})
