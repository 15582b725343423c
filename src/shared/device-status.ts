import type { Channel } from './channel-identity.ts'

/* What the device service says of this computer, as its own processes and the page read it. */

/** One registration of this computer. After another pairing nothing that was granted to it holds any more. */
export interface DeviceBinding {
  readonly organizationId: string
  readonly deviceId: string
  readonly nativeDeviceId: string
  readonly pairingGeneration: number
  readonly environment: string
  readonly channel: Channel
}

export interface DeviceControlState {
  readonly state: string
  readonly retryable: boolean
  readonly message: string
  readonly codex_blocked?: boolean
}

export interface LocalComputerStatus {
  readonly state: string
  readonly enabled: boolean
  readonly canResume: boolean
  readonly activity?: { readonly agentName?: string; readonly userName?: string } | null
  readonly permissions: { readonly accessibility?: boolean; readonly screenRecording?: boolean }
}

export interface CodingToolStatus {
  readonly provider: 'codex' | 'mivet' | 'claude'
  readonly version?: string
  readonly state: 'checking' | 'ready' | 'not-installed' | 'sign-in-required' | 'unavailable'
}

export interface LocalDeviceStatus {
  /** Absent while this computer has no local setup. */
  readonly binding?: DeviceBinding
  readonly enabled: boolean
  readonly access: 'projects' | 'machine'
  readonly roots: readonly string[]
  readonly providers?: readonly CodingToolStatus[]
  readonly computer?: LocalComputerStatus
}
