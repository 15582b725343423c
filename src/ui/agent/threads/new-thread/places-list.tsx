import type { ReactNode } from 'react'
import { Button } from '#ui/base/kit/button.tsx'
import { Icon, type IconSource } from '#ui/base/kit/icon.tsx'
import { Cloud, Folder, FolderCode, FolderGit2, Laptop, Users } from '#ui/base/kit/icons/registry.ts'
import { Skeleton } from '#ui/base/kit/skeleton.tsx'
import { VisuallyHidden } from '#ui/base/kit/text.tsx'
import type { ComputeDevice } from '#ui/state/api/compute-records.ts'
import {
  deviceFolders,
  deviceLabel,
  type NewThreadPlace,
  sameFolderLabel,
  sandboxOffer,
  type ThreadOrigin,
} from '../places/choose-place.ts'
import { homeShortPath, lastSegment } from '../places/paths.ts'
import { PlaceRow } from './place-row.tsx'
import type { StarterState } from './thread-starter.ts'

export interface PlacesListProps {
  state: StarterState
  origin: ThreadOrigin | null
  shown: NewThreadPlace | null
  onChoose: (place: NewThreadPlace) => void
  onTypeFolder: (device: ComputeDevice, folder: string) => void
  onLoadMore: (cursor: string) => void
}

/** Everywhere that a new thread can run. */
export function PlacesList({ state, origin, shown, onChoose, onTypeFolder, onLoadMore }: PlacesListProps) {
  const { choices, isLoading, isBusy } = state
  if (!choices) return isLoading && <LoadingPlaces />
  const offer = sandboxOffer(choices)
  const sameFolder = sameFolderLabel(origin)
  const isUnable = isBusy || !choices.can_create
  const isComputerUnable = isUnable || choices.requester_membership_id === null
  const isSandbox = (id: string | null) => shown?.kind === 'sandbox' && (shown.repository?.id ?? null) === id
  return (
    <div className="pb-2 text-ui-compact transition-opacity duration-150 motion-safe:starting:opacity-0">
      <Section icon={Cloud} title="Cloud">
        {offer && (
          <Group title="Its own copy, separate from other threads">
            {offer.repositories.map((repository) => (
              <PlaceRow
                key={repository.id}
                icon={FolderGit2}
                title={repository.name}
                description={repository.ready ? undefined : 'Not set up'}
                isChosen={isSandbox(repository.id)}
                disabled={isUnable}
                onChoose={() => onChoose({ kind: 'sandbox', repository })}
              />
            ))}
            {offer.emptyFolderHarnesses.length > 0 && (
              <PlaceRow
                icon={Folder}
                title="Empty folder"
                isChosen={isSandbox(null)}
                disabled={isUnable}
                onChoose={() => onChoose({ kind: 'sandbox', repository: null })}
              />
            )}
          </Group>
        )}
        <Group title="Shared with other threads">
          <PlaceRow
            icon={Users}
            title="Agent’s computer"
            description="In the cloud, shared with its other threads"
            isChosen={shown?.kind === 'shared'}
            disabled={isUnable}
            onChoose={() => onChoose({ kind: 'shared' })}
          />
        </Group>
      </Section>
      {(sameFolder !== null || choices.devices.length > 0) && (
        <Section icon={Laptop} title="Your computers">
          {sameFolder !== null && (
            <Group title="This thread’s folder">
              <PlaceRow
                icon={Laptop}
                title="Same folder"
                description={sameFolder}
                isChosen={shown?.kind === 'same'}
                disabled={isComputerUnable}
                onChoose={() => onChoose({ kind: 'same' })}
              />
            </Group>
          )}
          {choices.devices.map((device) => (
            <Group key={device.device_id} title={deviceLabel(device.name)}>
              <DeviceFolders {...{ device, shown, onChoose, onTypeFolder }} disabled={isComputerUnable} />
            </Group>
          ))}
          {choices.next_cursor && (
            <Button
              variant="quiet"
              size="compact"
              className="ms-5.5"
              disabled={isLoading || isBusy}
              focusableWhenDisabled
              onClick={() => onLoadMore(choices.next_cursor!)}
            >
              {isLoading ? 'Loading…' : 'More computers'}
            </Button>
          )}
        </Section>
      )}
    </div>
  )
}

interface DeviceFoldersProps extends Pick<PlacesListProps, 'shown' | 'onChoose' | 'onTypeFolder'> {
  device: ComputeDevice
  disabled: boolean
}

function DeviceFolders({ device, shown, disabled, onChoose, onTypeFolder }: DeviceFoldersProps) {
  const folders = deviceFolders(device)
  const chosen = shown?.kind === 'computer' && shown.device.device_id === device.device_id ? shown.folder : null
  const isTyped = chosen !== null && !folders.includes(chosen)
  return (
    <>
      {folders.map((folder) => (
        <PlaceRow
          key={folder}
          icon={FolderCode}
          title={lastSegment(folder)}
          description={homeShortPath(folder)}
          isChosen={chosen === folder}
          disabled={disabled}
          onChoose={() => onChoose({ kind: 'computer', device, folder })}
        />
      ))}
      <PlaceRow
        icon={folders.length > 0 ? Folder : Laptop}
        title={folders.length > 0 ? 'Another folder' : 'Choose a folder'}
        description={isTyped ? homeShortPath(chosen) : 'Type or browse a path'}
        isChosen={isTyped}
        leadsOn
        disabled={disabled}
        onChoose={() => onTypeFolder(device, chosen ?? '')}
      />
    </>
  )
}

const Section = ({ icon, title, children }: { icon: IconSource; title: string; children: ReactNode }) => (
  <section aria-label={title}>
    <h3 className="flex h-8 items-center gap-2 px-2 font-medium">
      <Icon icon={icon} size="sm" tone="muted" />
      {title}
    </h3>
    {children}
  </section>
)

const Group = ({ title, children }: { title: string; children: ReactNode }) => (
  <div role="group" aria-label={title}>
    <h4 aria-hidden dir="auto" className="ps-7.5 pt-1 pb-0.5 text-ui-sm text-fg-subtle">
      {title}
    </h4>
    {children}
  </div>
)

const LoadingPlaces = () => (
  <div className="px-2 py-2">
    <VisuallyHidden role="status">Loading where threads can run</VisuallyHidden>
    {[48, 62, 40].map((width) => (
      <div key={width} className="flex h-7 items-center gap-2">
        <Skeleton shape="block" width={14} height={14} />
        <Skeleton shape="block" width={`${width}%`} height={10} />
      </div>
    ))}
  </div>
)
