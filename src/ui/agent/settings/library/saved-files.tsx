import { useState } from 'react'
import { isAccessLost } from '#shared/api-error.ts'
import { blocksOf, DrawnWhenNear } from '#ui/base/common/drawn-when-near.tsx'
import { FileName, readableFileName } from '#ui/base/common/file-name.tsx'
import { saveFile } from '#ui/base/common/save-file.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { EmptyState } from '#ui/base/kit/empty-state.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { FileText } from '#ui/base/kit/icons/registry.ts'
import { ListItem } from '#ui/base/kit/list-item.tsx'
import { SettingsSection } from '#ui/base/kit/settings-layout.tsx'
import { Skeleton } from '#ui/base/kit/skeleton.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { fileIcon } from '#ui/conversation/composer/file-icon.ts'
import { useLazyImage } from '#ui/conversation/images/use-lazy-image.ts'
import type { LibraryFile } from '#ui/state/api/records.ts'
import { useLoadState, useRow } from '#ui/state/cache/use-collection.ts'
import { usePanelAgent } from '../../panel/use-panel-agent.ts'
import { FilePreview, type PreviewedFile } from './file-preview.tsx'
import { createLibraryBlobCache, dayGroup, fileDetail, previewKind } from './library-files.ts'

const loadFailure = 'Could not load files.'
const rowHeight = 58

/** The files that an agent saved, the newest first. */
export function SavedFiles() {
  const { data, agent } = usePanelAgent()
  const inspector = data.inspector(agent.id)
  const page = useRow(inspector.library, agent.id)?.value
  const state = useLoadState(inspector.library)
  const { pending: loading, error: loadError, run } = useAction()
  const { preview, closePreview, open, openingId, error } = useFileOpening()

  const load = (cursor?: string) => run(() => inspector.loadLibrary(cursor), loadFailure)
  const files = page?.items ?? []
  const shownError = error ?? loadError ?? (!page && state === 'failed' ? loadFailure : null)
  const next = page?.pagination?.next
  const opening = files.find(({ id }) => id === openingId)
  return (
    <SettingsSection
      title="Saved files"
      action={
        <Button
          variant="ghost"
          size="compact"
          flush="end"
          disabled={loading}
          focusableWhenDisabled
          onClick={() => void load()}
        >
          Refresh
        </Button>
      }
    >
      {shownError && (
        <Callout
          tone="danger"
          description={shownError}
          action={
            !error && (
              <Button variant="outline" size="compact" disabled={loading} onClick={() => void load()}>
                Retry
              </Button>
            )
          }
        />
      )}
      {!page && state === 'loading' && <Skeleton className="h-24" aria-label="Loading files" />}
      {page && files.length === 0 && (
        <EmptyState
          icon={FileText}
          title="Files your agent makes"
          description="Reports, images, spreadsheets and documents the agent saves land here, so you can open or download them later. Try asking it to “Put that in a doc” or “Save a chart of this”."
        />
      )}
      {files.length > 0 && (
        <div className="-mx-2 flex flex-col gap-1">
          {[...Map.groupBy(files, (file) => dayGroup(file.created_at))].map(([group, items]) => (
            <section key={group} aria-label={group}>
              <Text as="h4" size="sm" tone="subtle" className="px-2 pt-2 pb-1">
                {group}
              </Text>
              {blocksOf(items).map(({ start, rows }) => (
                <DrawnWhenNear
                  key={start}
                  height={rows.length * rowHeight}
                  isNeeded={start === 0 && items[0] === files[0]}
                >
                  {() =>
                    rows.map((file) => (
                      <FileRow key={file.id} file={file} isOpening={file.id === openingId} onOpen={() => open(file)} />
                    ))
                  }
                </DrawnWhenNear>
              ))}
            </section>
          ))}
          {next && (
            <Button variant="ghost" size="compact" disabled={loading} onClick={() => void load(next)}>
              {loading ? 'Loading…' : 'More files'}
            </Button>
          )}
          <span role="status" className="sr-only">
            {opening && `Opening ${readableFileName(opening.title ?? opening.filename)}…`}
          </span>
        </div>
      )}
      {preview && (
        <FilePreview
          key={preview.file.id}
          preview={preview}
          onDownload={() => saveFile(preview.content, preview.file.filename)}
          onClose={closePreview}
        />
      )}
    </SettingsSection>
  )
}

/** One file at a time: another one ends the opening of the last. */
function useFileOpening() {
  const { api, call } = usePanelAgent()
  const [preview, setPreview] = useState<PreviewedFile | null>(null)
  const [openingId, setOpeningId] = useState<string | null>(null)
  const [cache] = useState(() => createLibraryBlobCache())
  const { pending, error, run, stop } = useAction()

  async function read(file: LibraryFile, signal: AbortSignal) {
    const kind = previewKind(file)
    try {
      // A long video takes longer than other requests may.
      const download = kind === 'video' ? api.sidebar.libraryVideo : api.sidebar.download
      const content = cache.get(file) ?? (await download({ ...call, artifactId: file.id, signal }))
      cache.put(file, content)
      if (kind) setPreview({ file, kind, content })
      else saveFile(content, file.filename)
    } catch (failure) {
      if (isAccessLost(failure)) {
        cache.clear()
        setPreview(null)
      }
      throw failure
    }
  }
  const open = (file: LibraryFile) => {
    stop()
    setOpeningId(file.id)
    void run((signal) => read(file, signal), 'File could not be opened. Try again.')
  }
  return { preview, closePreview: () => setPreview(null), open, openingId: pending ? openingId : null, error }
}

const maxThumbnailBytes = 2_000_000

function Thumbnail({ file }: { file: LibraryFile }) {
  const { api, call } = usePanelAgent()
  const { tileRef, image } = useLazyImage<HTMLSpanElement>(
    (signal) => api.sidebar.libraryImage({ ...call, artifactId: file.id, signal }),
    file.filename,
  )
  return (
    <span ref={tileRef} className="size-control-md overflow-hidden rounded-md bg-surface-hover">
      {image && <img src={image.url} alt="" className="size-full object-cover" />}
    </span>
  )
}

function FileRow({ file, isOpening, onOpen }: { file: LibraryFile; isOpening: boolean; onOpen: () => void }) {
  const { icon, tone } = fileIcon(file.filename)
  const title = readableFileName(file.title ?? file.filename)
  return (
    <ListItem
      density="panel"
      title={
        <span title={`${title}\n${readableFileName(file.filename)}`} className="text-ui-md">
          <FileName name={title} />
        </span>
      }
      description={isOpening ? 'Opening…' : fileDetail(file)}
      leading={
        previewKind(file) === 'image' && file.byte_size <= maxThumbnailBytes ? (
          <Thumbnail key={`${file.id} ${file.checksum_sha256}`} file={file} />
        ) : (
          <span className={`grid size-control-md place-items-center rounded-md ${tone}`}>
            <Icon icon={icon} />
          </span>
        )
      }
      onClick={onOpen}
    />
  )
}
