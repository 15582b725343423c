import { useEffect, useRef } from 'react'
import { errorText } from '#shared/api-error.ts'
import { usePossiblePanelHost } from '#ui/agent/panel/panel-host.ts'
import { InstructionsSettings } from '#ui/agent/settings/instructions.tsx'
import { SkillsSettings } from '#ui/agent/settings/skills.tsx'
import { keepFocusInside } from '#ui/base/common/keep-focus.ts'
import { keepsPaneOpen, typedTextProps } from '#ui/base/common/typed-text.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { Store } from '#ui/base/kit/icons/registry.ts'
import { ScrollArea } from '#ui/base/kit/scroll-area.tsx'
import { Tab, Tabs, TabsList, TabsPanel } from '#ui/base/kit/tabs.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { AppsAndServers, type AppsAndServersProps, storeColumn, storeSection } from './apps-and-servers.tsx'
import { couldNotConnect, mcpAction } from './available-apps.tsx'
import { closeStore } from './close-store.ts'
import { useStoreActions } from './use-store-actions.ts'

/** The apps of the organization, and what the selected agent makes of them. */
export function StoreScreen() {
  const data = useShell((snapshot) => snapshot.data)
  const organizationId = useShell((snapshot) => snapshot.organizationId)
  if (!data || organizationId === null) return null
  return <StoreSections key={organizationId} data={data} organizationId={organizationId} />
}

function StoreSections({ data, organizationId }: Omit<AppsAndServersProps, 'actions'>) {
  const { workspace } = useWorkspace()
  const host = usePossiblePanelHost()
  const actions = useStoreActions()
  const { failure } = actions
  const section = useRef<HTMLElement>(null)
  useEffect(() => {
    section.current?.focus({ preventScroll: true })
    return keepFocusInside(section.current)
  }, [])
  const close = () => closeStore(workspace)
  return (
    <section
      ref={section}
      aria-label="Store"
      tabIndex={-1}
      {...typedTextProps}
      onKeyDown={(event) => {
        if (event.key !== 'Escape' || event.defaultPrevented) return
        // A dialog reports its keys here too, although it lies elsewhere on the page.
        const isInside = event.currentTarget.contains(event.target as Node)
        if (isInside && !keepsPaneOpen(event.currentTarget, event.target)) close()
      }}
      className="@container/screen my-2 me-2 flex min-w-0 flex-1 flex-col overflow-hidden rounded-xl border border-sheet-edge bg-bg outline-none"
    >
      <Tabs defaultValue="apps" className="min-h-0 flex-1">
        <header className="desktop-drag flex min-h-14 shrink-0 flex-wrap items-center gap-x-3 py-1 ps-5 pe-3">
          <Icon icon={Store} size="lg" />
          <Text as="h1" size="heading" weight="semibold">
            Store
          </Text>
          <Text as="p" tone="muted" truncate className="flex-1 text-ui-compact">
            <span className="@max-[52rem]/screen:hidden">Apps, MCP servers and agent configuration.</span>
          </Text>
          <TabsList
            aria-label="Store sections"
            className="no-drag @max-[34rem]/screen:order-last @max-[34rem]/screen:overflow-x-auto @max-[34rem]/screen:[scrollbar-width:none]"
          >
            <Tab value="apps" className="text-ui-compact">
              Apps & MCPs
            </Tab>
            <Tab value="skills" disabled={!host} className="text-ui-compact">
              Skills
            </Tab>
            <Tab value="settings" disabled={!host} className="text-ui-compact">
              Configuration
            </Tab>
          </TabsList>
          <Button variant="ghost" className="text-ui-compact" onClick={close}>
            Back to chat
          </Button>
        </header>
        {failure && failure.key !== mcpAction && (
          <div className={`${storeColumn} shrink-0 py-1`}>
            <Callout tone="danger" description={errorText(failure.error, couldNotConnect)} />
          </div>
        )}
        {/* An app may be on its way while the person looks at something else. */}
        <TabsPanel value="apps" keepMounted className="flex flex-col">
          <AppsAndServers data={data} organizationId={organizationId} actions={actions} />
        </TabsPanel>
        {host && (
          <>
            <TabsPanel value="skills" className="flex flex-col">
              <ScrollArea key={host.agent.id} autoHide className="flex-1" contentClassName={storeSection}>
                <Text as="h2" weight="semibold" className="pb-3" dir="auto">
                  Skills for {host.agent.name}
                </Text>
                <SkillsSettings />
              </ScrollArea>
            </TabsPanel>
            <TabsPanel value="settings" className="flex flex-col">
              <ScrollArea key={host.agent.id} autoHide className="flex-1" contentClassName={storeSection}>
                <Text as="h2" weight="semibold" className="pb-3" dir="auto">
                  Instructions for {host.agent.name}
                </Text>
                <InstructionsSettings />
              </ScrollArea>
            </TabsPanel>
          </>
        )}
      </Tabs>
    </section>
  )
}
