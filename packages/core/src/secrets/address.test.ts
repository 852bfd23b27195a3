import { expect, it } from 'vitest'
import { maskedAddress } from './address.ts'

it.each([
  ['https://a.test/s/OGFkYjQ5ZTMtNzI1My00/mcp', 'https://a.test/s/[redacted]/mcp'],
  ['https://a.test/8f14e45f-ceea-467f-9a3b-2c1d5e6f7a8b?x=1', 'https://a.test/[redacted]?x=1'],
  ['https://a.test/mcp/4f9c1e0b7d2a4c6e8b3f5a7d9e1c2b4a', 'https://a.test/mcp/[redacted]'],
  ['https://a.test/mcp?api_key=sesame', 'https://a.test/mcp?api_key=[redacted]'],
  [
    'https://8f14e45fceea467f9a3b.a.test/modelContextProtocol',
    'https://8f14e45fceea467f9a3b.a.test/modelContextProtocol',
  ],
  ['https://a.test/v1beta1/my-long-project-2024-10-22/mcp', 'https://a.test/v1beta1/my-long-project-2024-10-22/mcp'],
  ['/lib/8f14e45fceea467f9a3b/server.js', '/lib/8f14e45fceea467f9a3b/server.js'],
])('%s is shown as %s', (address, shown) => {
  expect(maskedAddress(address)).toBe(shown)
  expect(maskedAddress(shown)).toBe(shown)
})
