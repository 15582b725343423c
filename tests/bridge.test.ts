import { createHash } from 'node:crypto'
import { beforeAll, expect, test } from 'vitest'
import type { Application } from './support/application.ts'
import { buildSharedHouse, call, eventually, type House } from './support/house.ts'

const agents = '/api/v1/organizations/org_tern/agents'
let house: House
let application: Application

beforeAll(async () => {
  house = await buildSharedHouse()
  application = await house.start()
  return house.close
})

test('only what the allow-list names reaches the service', async () => {
  const request = (method: 'GET' | 'DELETE', path: string) => call(application, 'request', { method, path })
  expect(await request('GET', '/api/v1/me')).toMatchObject({ status: 401 })
  await call(application, 'signIn')
  house.service.log.clear()
  for (const [method, path] of [
    ['GET', '/api/v1/auth/cli/start'],
    ['GET', '/auth/cli'],
    ['GET', 'https://elsewhere.example/api/v1/me'],
    ['GET', '/api/v1/organizations/org_studio/agents/page'],
    ['GET', `${agents}/../billing`],
    ['GET', `${agents}/%2e%2e/billing`],
    ['DELETE', '/api/v1/organizations/org_tern/devices'],
  ] as const) {
    expect(await request(method, path), path).toEqual({ failed: 'Unsupported API path', kind: 'refused' })
  }
  const arrived = house.service.log.find().map(({ method, path }) => `${method} ${path}`)
  expect(arrived.filter((request) => /^DELETE|billing|auth|org_studio/.test(request))).toEqual([])
  expect(await request('GET', `${agents}/../../../me`)).toMatchObject({ status: 200 })
})

test('bytes arrive unchanged, and a cancelled request ends at the service', async () => {
  const orlet = `${agents}/agent_juniper/orlet`
  const upload = await application.page.evaluate(async (path) => {
    const bridge = (globalThis as unknown as { quillmar: { request(value: object): Promise<{ body: Uint8Array }> } })
      .quillmar
    const bytes = new Uint8Array(20 * 1024 * 1024)
    for (let start = 0; start < bytes.length; start += 65_536) {
      crypto.getRandomValues(bytes.subarray(start, start + 65_536))
    }
    const read = async (value: object) => {
      const { body } = await bridge.request(value)
      return body.length > 0 ? JSON.parse(new TextDecoder().decode(body)) : null
    }
    const details = { file_name: 'noise.bin', content_type: 'application/octet-stream', byte_size: bytes.length }
    const {
      id,
      part_size: size,
      part_count: count,
    } = await read({
      method: 'POST',
      path: `${path}/attachments`,
      body: JSON.stringify(details),
    })
    for (let index = 0; index < count; index++) {
      const part = bytes.slice(index * size, (index + 1) * size)
      await read({ method: 'PUT', path: `${path}/attachments/${id}/parts/${index}`, bytes: part })
    }
    await read({ method: 'POST', path: `${path}/attachments/${id}/complete`, body: '{}' })
    const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes))
    return { id: id as string, count: count as number, digest: digest.toHex() }
  }, orlet)
  expect(upload.count).toBeGreaterThan(2)
  const stored = [...house.service.state.attachments.values()]
  const bytes = Buffer.concat([...stored.find(({ id }) => id === upload.id)!.parts.values()])
  expect(createHash('sha256').update(bytes).digest('hex')).toBe(upload.digest)

  const path = `${orlet}/runtime`
  house.service.faults.set({ requests: [{ on: `GET ${path}`, do: 'slow', ms: 20_000 }] })
  const waiting = call(application, 'request', { method: 'GET', path, requestId: 'slow' })
  await eventually(() => expect(house.service.log.find(path)).toHaveLength(1))
  await call(application, 'cancelRequest', 'slow')
  expect(await waiting).toMatchObject({ kind: 'aborted' })
  await eventually(() => expect(house.service.log.find(path)[0]).toMatchObject({ closed: true }))
})

test('a frame inside the page finds no bridge', async () => {
  const found = await application.page.evaluate(async () => {
    const frame = document.createElement('iframe')
    frame.srcdoc = '<p>inside'
    document.body.append(frame)
    await new Promise((resolve) => setTimeout(resolve, 300))
    const inside = frame.contentWindow as unknown as Record<string, unknown>
    return Object.getOwnPropertyNames(inside).filter((name) => /^(?:quillmar|desktopRuntimeCall)$/.test(name))
  })
  expect(found).toEqual([])
})
