import { useState } from 'react'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { focusOutline } from '#ui/base/kit/core/states.ts'
import { Dialog, DialogContent, DialogHeader, DialogTitle, DialogTrigger } from '#ui/base/kit/dialog.tsx'
import { SegmentedControl } from '#ui/base/kit/segmented-control.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import eventSubscriptions from './guides/event-subscriptions.svg'
import oauthPermissions from './guides/oauth-permissions.svg'
import signingSecret from './guides/signing-secret.svg'

const guides = {
  'oauth-permissions': {
    image: oauthPermissions,
    description:
      'Illustration of Slack OAuth & Permissions with Install to Workspace and Bot User OAuth Token highlighted.',
    caption: 'OAuth & Permissions → Bot User OAuth Token',
  },
  'signing-secret': {
    image: signingSecret,
    description: 'Illustration of Basic Information → App Credentials with the Signing Secret row highlighted.',
    caption: 'Basic Information → App Credentials → Signing Secret',
  },
  'event-subscriptions': {
    image: eventSubscriptions,
    description: 'Illustration of Slack Event Subscriptions with Request URL, Retry, and Save Changes highlighted.',
    caption: 'Event Subscriptions → Request URL → Retry → Save Changes',
  },
} as const

type GuideKey = keyof typeof guides

/** Shows where something stands in Slack. A press enlarges it. */
export function SlackGuideImage({ guide }: { guide: GuideKey }) {
  const { image, description, caption } = guides[guide]
  return (
    <figure className="flex flex-col gap-1.5">
      <Dialog>
        <DialogTrigger
          aria-label={`Open full-size guide: ${caption}`}
          className={mergeClassNames('cursor-zoom-in overflow-hidden rounded-lg border border-line', focusOutline)}
        >
          <img src={image} alt={description} width={1536} height={1024} loading="lazy" className="h-auto w-full" />
        </DialogTrigger>
        <DialogContent className="max-w-[min(72rem,calc(150dvh-12rem))]">
          <DialogHeader>
            <DialogTitle>{caption}</DialogTitle>
          </DialogHeader>
          <img src={image} alt={description} width={1536} height={1024} className="h-auto w-full" />
        </DialogContent>
      </Dialog>
      <figcaption>
        <Text as="p" size="sm" tone="subtle" className="text-pretty">
          Illustrated reference · {caption} · Open image to enlarge
        </Text>
      </figcaption>
    </figure>
  )
}

const credentials = [
  { value: 'oauth-permissions', label: 'Bot token' },
  { value: 'signing-secret', label: 'Signing secret' },
] as const

export function CredentialGuide() {
  const [shown, setShown] = useState<(typeof credentials)[number]['value']>('oauth-permissions')
  return (
    <div className="flex flex-col items-start gap-3">
      <SegmentedControl
        size="sm"
        aria-label="Where to find Slack credentials"
        options={credentials}
        value={shown}
        onValueChange={setShown}
      />
      <SlackGuideImage guide={shown} />
    </div>
  )
}
