import type { ReadableStore } from '#shared/snapshot-store.ts'
import type { AgentComputer, ComputerConnection } from '#ui/state/api/agent-computer-records.ts'

/** What a view needs of the computer: live control, still pictures of its screen, or only its record. */
export type ComputerSection = 'browser' | 'desktop' | 'processes'

export interface ComputerSnapshot {
  readonly section: ComputerSection
  readonly computer: AgentComputer | null
  /** The service refused this person the computer. */
  readonly computerControlDenied: boolean
  /** A local address of the latest still picture. */
  readonly frame: string | null
  readonly loading: boolean
  readonly starting: boolean
  /** Nothing is being kept up to date. */
  readonly paused: boolean
  readonly error: string | null
  /** The agent could not be reached: this is what was known last. */
  readonly stale: boolean
  readonly connection: ComputerConnection | null
  readonly connecting: boolean
  readonly connectionError: string | null
}

export const initialSnapshot: ComputerSnapshot = {
  section: 'browser',
  computer: null,
  computerControlDenied: false,
  frame: null,
  loading: false,
  starting: false,
  paused: true,
  error: null,
  stale: false,
  connection: null,
  connecting: false,
  connectionError: null,
}

export interface AgentComputerController extends ReadableStore<ComputerSnapshot> {
  /** Settles after the first load. */
  open(section?: ComputerSection, options?: { readonly preview?: boolean }): Promise<void>
  close(): void
  pause(): void
  setVisible(visible: boolean): void
  setAgentWorking(working: boolean): void
  /** The person is here. */
  activity(): void
  connect(): Promise<void>
  disconnect(): void
  start(): Promise<void>
}

export const isControllable = (computer: AgentComputer | null): boolean =>
  computer?.state === 'ready' && computer.can_control
