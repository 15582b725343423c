#!/usr/bin/env node
// The default browser of the tests: it writes down what it was asked to open, and approves sign-ins.
import { appendFileSync } from 'node:fs'

if (process.env.OPENED_ADDRESSES) appendFileSync(process.env.OPENED_ADDRESSES, `${process.argv[2]}\n`)
if (process.env.APPROVE_SIGN_IN !== 'no') await import('../../scripts/approve-sign-in.mjs')
