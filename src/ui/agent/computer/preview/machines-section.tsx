import { CollapsiblePanel, CollapsibleRoot, CollapsibleTrigger } from '#ui/base/kit/collapsible.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { ScrollArea } from '#ui/base/kit/scroll-area.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { ComputerFleet, ComputerMachine, MachineState } from '#ui/state/api/agent-computer-records.ts'
import { fleetTexts, machineSizeText, machineStates } from './machine-texts.ts'

/** The agent's machines, and what they use of the plan. */
export function ComputerMachinesSection({ fleet }: { fleet: ComputerFleet }) {
  const { total, states, rate, period } = fleetTexts(fleet)
  const unchecked = fleet.unchecked_count
  return (
    <section aria-label="Machines" className="flex flex-col gap-1">
      <div className="flex items-baseline justify-between gap-3 text-ui-sm text-fg-muted">
        <h4>Machines</h4>
        <span className="text-end">{states}</span>
      </div>
      <Text as="p" size="md">
        {rate}
      </Text>
      <Text as="p" size="sm" tone="muted">
        {period}
      </Text>
      {total > 0 && (
        <CollapsibleRoot>
          <CollapsibleTrigger variant="inline" chevron className="mt-1 min-h-6 text-ui-sm">
            {fleet.workspace_count === 0 ? 'Computer details' : `Computers and workspaces (${total})`}
          </CollapsibleTrigger>
          <CollapsiblePanel>
            <ScrollArea fade="both" className="max-h-72">
              <ul>
                {fleet.machines.map((machine) => (
                  <Machine
                    key={machine.id}
                    machine={machine}
                    state={fleet.unknown_count === null ? 'unknown' : machine.state}
                  />
                ))}
              </ul>
            </ScrollArea>
            {unchecked > 0 && (
              <Text as="p" size="sm" tone="muted" className="pt-2">
                {unchecked === 1
                  ? '1 more workspace with unknown status'
                  : `${unchecked} more workspaces with unknown status`}
              </Text>
            )}
          </CollapsiblePanel>
        </CollapsibleRoot>
      )}
    </section>
  )
}

function Machine({ machine, state }: { machine: ComputerMachine; state: MachineState }) {
  return (
    <li className="flex flex-col border-b border-line-faint py-2.5 last:border-0">
      <div className="flex items-center gap-3">
        <Text truncate title={machine.name} weight="medium" className="flex-1">
          {machine.name}
        </Text>
        <MachineStateLabel state={state} />
      </div>
      <Text size="sm" tone="muted">
        {machineSizeText(machine) || 'Size unavailable'}
      </Text>
      <MachineThreads machine={machine} />
    </li>
  )
}

export function MachineStateLabel({ state }: { state: MachineState }) {
  const { label, look } = machineStates[state]
  return (
    <span className="flex shrink-0 items-center gap-1.5 text-ui-sm text-fg-muted">
      <span aria-hidden className={mergeClassNames('size-2 rounded-full', look)} />
      {label}
    </span>
  )
}

function MachineThreads({ machine }: { machine: ComputerMachine }) {
  if (machine.kind === 'agent') {
    return (
      <Text size="sm" tone="muted">
        Main thread, and threads without their own machine
      </Text>
    )
  }
  if (machine.threads.length === 0) return null
  return (
    <ul aria-label={`Threads on ${machine.name}`}>
      {machine.threads.map(({ id, title }) => (
        <li key={id} title={title} className="truncate text-ui-sm text-fg-muted">
          {title}
        </li>
      ))}
    </ul>
  )
}
