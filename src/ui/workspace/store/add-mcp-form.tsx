import { type FormEvent, useState } from 'react'
import { errorText, TavApiError } from '#shared/api-error.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Field } from '#ui/base/kit/field.tsx'
import { Input } from '#ui/base/kit/input.tsx'
import { SegmentedControl } from '#ui/base/kit/segmented-control.tsx'
import { FailureText, Text } from '#ui/base/kit/text.tsx'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import { useLoadState, useRow } from '#ui/state/cache/use-collection.ts'
import { type CustomMcpBody, emptyMcpBody, type McpAuthMode, mcpDraftOf } from './mcp-draft.ts'

const authModes: readonly { readonly value: McpAuthMode; readonly label: string }[] = [
  { value: 'API_KEY', label: 'API key' },
  { value: 'DCR_OAUTH', label: 'OAuth' },
  { value: 'NO_AUTH', label: 'No authentication' },
]

export interface AddMcpServerFormProps {
  data: WorkspaceCache
  /** Of the last attempt. */
  error: unknown
  isConnecting: boolean
  /** Something else is under way in the Store. */
  isBusy: boolean
  /** The name of the server that was added last, until the person begins another one. */
  added: string | null
  onEdit: () => void
  onConnect: () => void
}

/** Adds a server of the organization's own. What is typed is kept on disk at once. */
export function AddMcpServerForm({
  data,
  error,
  isConnecting,
  isBusy,
  added,
  onEdit,
  onConnect,
}: AddMcpServerFormProps) {
  const draft = mcpDraftOf(useRow(data.storeDrafts, 'mcp')?.value)
  const isLoading = useLoadState(data.storeDrafts) === 'loading'
  const [saveError, setSaveError] = useState<string | null>(null)
  const body = draft?.body ?? emptyMcpBody
  const isSent = draft?.key !== undefined
  const [isRetry, setIsRetry] = useState(false)
  const isLocked = isConnecting || isSent || isLoading
  const fieldErrors = error instanceof TavApiError ? (error.errors ?? {}) : {}

  function edit(change: Partial<CustomMcpBody>) {
    setSaveError(null)
    onEdit()
    data.saveStoreDraft({ body: { ...body, ...change } }).catch(() => {
      setSaveError('Could not save the MCP setup. Try again.')
    })
  }

  return (
    <form
      aria-label="Add an MCP server"
      onSubmit={(event: FormEvent) => {
        event.preventDefault()
        setIsRetry(isSent)
        onConnect()
      }}
      className="flex max-w-120 flex-col gap-4"
    >
      <Text as="h3" size="heading" weight="semibold">
        Add an MCP server
      </Text>
      <Field label="Name" error={fieldErrors.name?.join(' ')}>
        <Input
          required
          dir="auto"
          maxLength={255}
          value={body.name}
          disabled={isLocked}
          onValueChange={(name) => edit({ name })}
        />
      </Field>
      <Field label="Server URL" error={fieldErrors.url?.join(' ')}>
        <Input
          required
          type="url"
          placeholder="https://tools.example.com/mcp"
          value={body.url}
          disabled={isLocked}
          onValueChange={(url) => edit({ url })}
        />
      </Field>
      <Field label="Authentication" error={fieldErrors.auth_mode?.join(' ')}>
        <SegmentedControl
          block
          aria-label="Authentication"
          options={authModes}
          value={body.auth_mode}
          disabled={isLocked}
          onValueChange={(mode) => edit({ auth_mode: mode, ...(mode !== 'DCR_OAUTH' && { discovery_url: undefined }) })}
        />
      </Field>
      {body.auth_mode === 'DCR_OAUTH' && (
        <Field label="OAuth discovery URL" error={fieldErrors.discovery_url?.join(' ')}>
          <Input
            required
            type="url"
            value={body.discovery_url ?? ''}
            disabled={isLocked}
            onValueChange={(url) => edit({ discovery_url: url })}
          />
        </Field>
      )}
      <Text as="p" size="sm" tone="muted">
        Complete authentication in your browser. Credentials stay with the hosted connection.
      </Text>
      <FailureText size="md">{saveError}</FailureText>
      {error !== null && (
        <FailureText size="md">{errorText(error, 'Could not connect the MCP server. Try again.')}</FailureText>
      )}
      {added !== null && (
        <Text as="p" role="status" size="sm" breakWords>
          {added} was added. It stands below, under Connected.
        </Text>
      )}
      <div className="flex flex-wrap gap-2">
        <Button type="submit" variant="primary" busy={isConnecting} disabled={isLoading || isBusy}>
          {isConnecting ? 'Connecting…' : isSent ? 'Continue connection' : 'Connect MCP server'}
        </Button>
        {isSent && isRetry && error !== null && !isConnecting && (
          <Button variant="outline" disabled={isBusy} onClick={() => edit({})}>
            Start over
          </Button>
        )}
      </div>
    </form>
  )
}
