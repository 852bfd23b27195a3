import { expect, test } from 'vitest'
import { proxyIn } from './proxy.ts'

const here = 'localhost,127.0.0.1,[::1]'

// Without `NO_PROXY` the joined list starts with a comma. The password `100%` can't be decoded, so
// that proxy is left empty.
test.each<[environment: Record<string, string>, http: string, https: string, none: string]>([
  [{ HTTPS_PROXY: 'http://p:1' }, '', 'http://p:1/', `,${here}`],
  [{ http_proxy: ' p:1 ', HTTP_PROXY: 'q:1', NO_PROXY: 'a,.b' }, 'http://p:1/', '', `a,.b,${here}`],
  [{ HTTP_PROXY: 'http://me:a%20b@p:1', HTTPS_PROXY: 'http://me:100%@p:1' }, 'http://me:a%20b@p:1/', '', `,${here}`],
])('%o', (environment, httpProxy, httpsProxy, noProxy) => {
  expect(proxyIn(environment)).toEqual({ httpProxy, httpsProxy, noProxy })
})

test.each([{}, { HTTPS_PROXY: '' }, { HTTPS_PROXY: 'p:1', no_proxy: '*' }, { HTTP_PROXY: 'ftp://p:1' }])(
  '%o takes no proxy',
  (environment) => {
    expect(proxyIn(environment)).toBeNull()
  },
)
