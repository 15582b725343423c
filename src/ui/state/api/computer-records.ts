import { filledText, flag, number, orEmpty, orFalse, orNull, recordOf, text, textOrNumber } from '#shared/readers.ts'

/** The size and kind of an agent's computer. */
export interface RuntimeSettings {
  readonly version: string | number
  readonly profile: string | null
  readonly memory_mb: number | null
  readonly state?: string
  readonly provider?: string
  readonly available_profiles: readonly string[]
  readonly can_manage: boolean
  readonly can_reset: boolean
}

export const runtimeSettings = recordOf<RuntimeSettings>(
  {
    version: textOrNumber,
    profile: orNull(text),
    memory_mb: orNull(number),
    available_profiles: orEmpty(text),
    can_manage: orFalse,
    can_reset: orFalse,
  },
  { state: text, provider: text },
)

/** The names of the variables on an agent's computer. Their values never leave the service. */
export interface EnvironmentSettings {
  readonly version: string | number
  readonly variables: readonly { readonly name: string; readonly setup_only: boolean }[]
}

export const environmentSettings = recordOf<EnvironmentSettings>(
  {
    version: textOrNumber,
    variables: orEmpty(
      recordOf<EnvironmentSettings['variables'][number]>({ name: filledText, setup_only: orFalse }, {}),
    ),
  },
  {},
)

export interface MachineIntegration {
  readonly id: string
  readonly name: string
  readonly provider?: string
  readonly enabled?: boolean
}

/** Whose machine an agent works on. */
export interface MachineProfile {
  readonly can_manage: boolean
  readonly selection: {
    /** Null: a machine of the service. */
    readonly integration_id: string | null
    readonly generation: string | number
    readonly remote_id?: string
    readonly workspace_key?: string
    readonly status?: string
  } | null
  readonly integrations: readonly MachineIntegration[]
}

export const machineIntegration = recordOf<MachineIntegration>(
  { id: filledText, name: text },
  { provider: text, enabled: flag },
)

export const machineProfile = recordOf<MachineProfile>(
  {
    can_manage: orFalse,
    selection: orNull(
      recordOf<NonNullable<MachineProfile['selection']>>(
        { integration_id: orNull(text), generation: textOrNumber },
        { remote_id: text, workspace_key: text, status: text },
      ),
    ),
    integrations: orEmpty(machineIntegration),
  },
  {},
)
