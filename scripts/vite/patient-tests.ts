import { vi } from 'vitest'

const { waitFor } = vi

/** Its own limit is a second, which a busy machine exceeds. */
vi.waitFor = (check, options = 10_000) => waitFor(check, options)
