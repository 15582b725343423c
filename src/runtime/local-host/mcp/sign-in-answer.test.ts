import { expect, test } from 'vitest'
import { isAnsweredByRightServer } from './sign-in-answer.ts'

const server = 'https://mcp.tides.example/mcp'

/** Where the metadata were found, where the person signs in, and where the code is exchanged. */
const answers = ([found, page, exchange]: readonly [string, string, string], issuer: string | null = null) =>
  isAnsweredByRightServer(issuer, server, {
    authorizationServerUrl: found,
    authorizationServerMetadata: {
      issuer: found,
      authorization_endpoint: page,
      token_endpoint: exchange,
      response_types_supported: ['code'],
    },
  })

test('a server that does not name itself is believed where its sign-in belongs to it, as providers arrange that', () => {
  for (const places of [
    ['https://mcp.tides.example/', 'https://mcp.tides.example/authorize', 'https://mcp.tides.example/token'],
    ['https://api.tides.example', 'https://www.tides.example/oauth', 'https://api.tides.example/oauth/token'],
    ['https://accounts.harbour.example', 'https://accounts.harbour.example/auth', 'https://oauth2.ports.example/token'],
    [
      'https://idp.cloud.example/pool',
      'https://tides.auth.pages.example/login',
      'https://tides.auth.pages.example/token',
    ],
    ['https://tides.sign-in.example', 'https://www.tides.example/oauth', 'https://tides.sign-in.example/token'],
  ] as const) {
    expect(answers(places)).toBe(true)
  }
})

test('nobody gets what belongs to the one who has answered', () => {
  for (const [hostile, honest] of [
    ['https://evil.example', 'https://www.bank.example'],
    ['https://evil.co.uk', 'https://bank.co.uk'],
    ['https://evil.github.io', 'https://bank.github.io'],
    ['http://192.168.1.5', 'http://10.0.1.5'],
  ] as const) {
    expect(answers([hostile, `${honest}/authorize`, `${hostile}/token`])).toBe(false)
    expect(answers([hostile, `${hostile}/authorize`, `${hostile}/token`], honest)).toBe(false)
  }
})
