import type {} from '@vitest/browser-playwright'
import { flushSync } from 'react-dom'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'
import { render } from '#ui/base/kit/testing/render.tsx'
import { AgentMarkdown } from './agent-markdown.tsx'

const fence = (language: string, code: string) => `\`\`\`${language}\n${code}\n\`\`\``

afterEach(() => document.documentElement.classList.remove('dark'))

const diagrams = {
  flowchart: ['flowchart LR\n  A[Cart] --> B{Phone?}', '.node rect'],
  graph: ['%% drawn by hand\ngraph TD\n  A --> B', '.node rect'],
  sequence: ['sequenceDiagram\n  Phone->>Picker: Which fares?', 'rect'],
  pie: ['pie title Ports\n  "Kiel" : 3\n  "Rostock" : 2', 'path'],
  chart: ['xychart-beta\n  x-axis [Mon, Tue]\n  bar [3, 6]', '[fill*="chart"], [fill*="_"], rect'],
} as const

test.each(Object.entries(diagrams))(
  'a diagram follows the theme without a new drawing: %s',
  async (_, [code, part]) => {
    const { container } = render(<AgentMarkdown text={fence('mermaid', code)} allowRemoteImages={false} />)
    const find = () => container.querySelector('.agent-diagram svg')
    await expect.poll(find, { timeout: 30_000 }).toBeTruthy()
    const svg = find()!
    expect(svg.outerHTML).not.toMatch(/#0f00|rgba?\(15, ?0/)
    const colours = () => [...svg.querySelectorAll(part)].map((shape) => getComputedStyle(shape).fill).join()
    const light = colours()
    document.documentElement.classList.add('dark')
    expect(colours()).not.toBe(light)
    expect(find()).toBe(svg)
  },
)

test('a screen reader reads what is written in a diagram', async () => {
  render(<AgentMarkdown text={fence('mermaid', 'flowchart LR\n  A[Cart] -->|pay| B{Phone?}')} />)
  const texts = page.getByRole('figure', { name: 'Diagram' }).getByRole('group')
  await expect.element(texts, { timeout: 30_000 }).toHaveTextContent('payCartPhone?')
})

test(
  'where remote images are forbidden, neither an image nor a diagram asks for an address',
  { timeout: 40_000 },
  async () => {
    const asked: string[] = []
    const session = cdp()
    await session.send('Network.enable')
    // An event that comes when the page is closed already would fail the whole run.
    onTestFinished(() => session.send('Network.disable').then(() => undefined))
    session.on('Network.requestWillBeSent', ({ request }) => {
      if (request.url.includes('evil.test')) asked.push(request.url)
    })
    let count = 0
    const address = () => `https://evil.test/${(count += 1)}.png`
    const labels = [
      (url: string) => `flowchart LR\n  A["<img src='${url}'>"] --> B`,
      (url: string) => `flowchart LR\n  A["#lt;img src='${url}'#gt;"]`,
      (url: string) => `flowchart LR\n  A["\`![x](${url})\`"]`,
      (url: string) => `flowchart LR\n  A["<div style='background:url(${url})'>x</div>"]`,
      (url: string) => `flowchart LR\n  A@{ img: "${url}", label: "x", w: 60, h: 60 }`,
      (url: string) => `flowchart LR\n  A\n  style A fill:url(${url})`,
      (url: string) => `%%{init: {"themeCSS": "*{background:url(${url})}"}}%%\nflowchart LR\n  A`,
      (url: string) => `sequenceDiagram\n  participant A as <img src='${url}'>\n  A->>A: <img src='${url}'>`,
      (url: string) => `pie title <img src='${url}'>\n  "<img src='${url}'>" : 3`,
    ]
    const hostile = () =>
      [`![chart](${address()})`, ...labels.map((label) => fence('mermaid', label(address())))].join('\n\n')

    const { container, rerender } = render(<AgentMarkdown text={hostile()} allowRemoteImages={false} />)
    const countBlocks = () => container.querySelectorAll('.agent-diagram, .agent-code-block').length
    await expect.poll(countBlocks, { timeout: 30_000 }).toBe(labels.length)
    expect(container.querySelector('p')?.textContent).toBe('chart')
    await new Promise((resolve) => setTimeout(resolve, 500))
    expect(asked).toEqual([])

    // Elsewhere it asks one host after a click.
    const text = `![other](https://other.evil.test/x.png)\n\n${hostile()}`
    rerender(<AgentMarkdown text={text} />)
    await expect.element(page.getByRole('button', { name: 'chart Load from evil.test' })).toBeInTheDocument()
    await new Promise((resolve) => setTimeout(resolve, 500))
    expect(asked).toEqual([])
    await userEvent.click(page.getByRole('button', { name: 'chart Load from evil.test' }))
    await expect.poll(() => asked.length).toBe(1)
    rerender(<AgentMarkdown text={`${text}\n\n![later](https://late.evil.test/x.png) ![page](/~view/)`} />)
    await expect.element(page.getByRole('button', { name: 'later Load from late.evil.test' })).toBeInTheDocument()
    await new Promise((resolve) => setTimeout(resolve, 500))
    expect(asked).toHaveLength(1)
  },
)

test('a block of any length is copied whole', async () => {
  const code = Array.from({ length: 500 }, (_, index) => `const line${index} = "${'x'.repeat(24)}"`).join('\n')
  expect(code.length).toBeGreaterThan(20_000)
  render(
    <>
      <AgentMarkdown text={fence('ts', code)} />
      <textarea aria-label="Paste here" />
    </>,
  )
  // What is copied must not be less than what is there.
  await expect.element(page.getByRole('figure')).toBeInTheDocument()
  expect(page.getByRole('button', { name: 'Copy code' }).query()).toBeNull()
  await userEvent.click(page.getByRole('button', { name: 'Show all' }))
  await userEvent.click(page.getByRole('button', { name: 'Copy code' }))
  await expect.element(page.getByRole('button', { name: 'Copied' })).toBeInTheDocument()
  const field = page.getByRole('textbox', { name: 'Paste here' })
  await userEvent.click(field)
  await userEvent.keyboard('{Control>}v{/Control}')
  expect((field.element() as HTMLTextAreaElement).value).toBe(code)
})

test('the finished blocks of a streaming text are not drawn again, nor is the text when it ends', async () => {
  const lookUp = vi.fn(() => null)
  const start = '[Fix login](https://github.com/tern/booking/pull/482)\n\n| a | b |\n| --- | --- |\n| 1 | 2 |\n\n'
  const show = (text: string) => <AgentMarkdown text={text} streaming pullRequests={lookUp} />
  const { container, rerender } = render(show(`${start}More`))
  await expect.poll(() => container.querySelector('table')).toBeTruthy()
  lookUp.mockClear()
  for (let words = 1; words <= 50; words += 1) rerender(show(`${start}More${' words'.repeat(words)}`))
  expect(container.textContent).toContain('words words')
  expect(lookUp).not.toHaveBeenCalled()

  const table = container.querySelector('table')
  rerender(<AgentMarkdown text={`${start}More words`} pullRequests={lookUp} />)
  expect(container.querySelector('table')).toBe(table)
})

test('what is shown without the parser looks as if it had read it', async () => {
  const texts = `
    The **fare picker** loads, and \`a  ** b\` waits (for **it**): 3 * 4 = 12, ok?
    Im**mer** wieder
    **Bold** first
    \`code\` first, \`\`\`not\`\`\` here
    \`a\`
    **What came of it:** 2.9 s, and **next.** More
    **Odd:**x and **odd.**, or **odd:**
    **9.** and **a** 1. b
    A \` b \` and \`\`c\`\` and \`d\`\`
    One **two **three** four**
    **a****b** c
    A **b**\`c\` d
    Tel:123 and mail:me and www.tern.example
    See https://tern.example or a_b_c, ~x~ &amp; \\*
    Größe **größer** am größten
    x **1.** y **z !** w
    Two  spaces.  After **each**  sentence, and \`a  b\`
    A — “quoted” … **end**.`
  const lines = texts.trim().split(/\n\s*/)
  const html = async (streaming: boolean) => {
    const { container } = render(lines.map((text) => <AgentMarkdown key={text} text={text} streaming={streaming} />))
    await expect.poll(() => container.querySelector('strong')).toBeTruthy()
    return [...container.children].map(({ innerHTML }) => innerHTML)
  }
  expect(await html(true)).toEqual(await html(false))
})

test('new words fade in, also across elements, and stand there whole soon after', async () => {
  const show = (text: string) => <AgentMarkdown text={text} streaming />
  const { container, rerender } = render(show('The **first**'))
  await expect.poll(() => container.querySelector('strong')).toBeTruthy()
  const fading = () =>
    [...CSS.highlights.values()]
      .flatMap((highlight) => [...highlight])
      .map(({ startContainer, startOffset, endOffset }) => startContainer.textContent!.slice(startOffset, endOffset))
  rerender(show('The **first** and `then`'))
  expect(fading().toSorted()).toEqual([' and ', 'then'])
  await expect.poll(fading).toEqual([])
})

const one = '![one](https://app.quillmar.example/1.png)'
const two = '![two](https://app.quillmar.example/2.png)'

test.each([
  ['paragraphs that follow each other', `${one}\n\n${two}`, ['IMG', 'IMG']],
  ['a caption above several', `**Pier 4**\n${one}\n${two}`, ['IMG', 'IMG']],
  ['a caption beside each', `Before ${one}\n\nAfter ${two}`, ['P', 'P']],
  ['a single image', one, null],
  ['text between them', `${one}\n\nand\n\n${two}`, null],
  ['a caption that is a text of its own', `${'x'.repeat(61)} ${one} ${two}`, null],
])('images side by side: %s', async (_, text, items) => {
  const { container } = render(<AgentMarkdown text={text} />)
  await expect.poll(() => container.querySelector('img, .text-fg-muted')).toBeTruthy()
  const row = container.querySelector('[role="group"][aria-label="Images"]')
  expect(row && [...row.children].map(({ tagName }) => (tagName === 'SPAN' ? 'IMG' : tagName))).toEqual(items)
})

test('a footnote is found in its own message, and a path leads to the service', async () => {
  const text = 'Words.[^1] [List](/files/list.pdf)\n\n[^1]: The note.'
  const { container } = render([<AgentMarkdown key="1" text={text} />, <AgentMarkdown key="2" text={text} />])
  await expect.poll(() => container.querySelectorAll('.footnotes li').length).toBe(2)
  const [, note] = container.querySelectorAll('.footnotes li')
  const scroll = vi.spyOn(note!, 'scrollIntoView')
  const [, mark] = container.querySelectorAll<HTMLElement>('sup a')
  mark!.click()
  expect(scroll).toHaveBeenCalledOnce()
  expect(location.hash).toBe('')
  const list = container.querySelector<HTMLAnchorElement>('a[target]')
  expect(list?.href).toBe('https://app.quillmar.example/files/list.pdf')
})

test('the tags that a person writes are shown as text, those of an agent are left out', async () => {
  const text = 'An Array<string>\n\n<div>\n<img src=x onerror=alert(1)>\n</div>\n\n**So**'
  const { container } = render([<AgentMarkdown key="1" text={text} isTyped />, <AgentMarkdown key="2" text={text} />])
  const paragraphs = () =>
    [...container.children].map(({ children }) => [...children].map((child) => child.textContent))
  const div = '<div>\n<img src=x onerror=alert(1)>\n</div>'
  await expect.poll(paragraphs).toEqual([
    ['An Array<string>', div, 'So'],
    ['An Array<string>', 'So'],
  ])
  expect(container.querySelector('img')).toBeNull()
})

test('no words of an agent are lost with its tags', async () => {
  const texts = [
    'Use <b>your</b> key as <your-key>, x<y and y>z',
    '<details open>\n  <summary>\n  Log</summary>\nAll <i class="a">good</i>\n</details>',
    '<answer>\n5\n</answer>',
    '<!-- a note -->\n\n<svg viewBox="0 0 9 9">\n<path d="M0 0"/>\n</svg>\n\n**So**',
    'Give an Array<object> or List<a> to <Button>, un<b>like</b> H<sub>2</sub>O<br>and <u>this</u>',
  ]
  const { container } = render(texts.map((text) => <AgentMarkdown key={text} text={text} />))
  const shown = () => [...container.children].map((text) => (text as HTMLElement).innerText)
  await expect
    .poll(shown)
    .toEqual([
      'Use your key as <your-key>, x<y and y>z',
      'Log\nAll good',
      '<answer>\n5\n</answer>',
      'So',
      'Give an Array<object> or List<a> to <Button>, unlike H2O\nand this',
    ])
})

test('only two tildes strike something out', async () => {
  const { container } = render(<AgentMarkdown text="It takes ~~an hour~~ 5~10 minutes, then 20~30." />)
  await expect.poll(() => container.querySelector('del')?.textContent).toBe('an hour')
  expect(container.textContent).toBe('It takes an hour 5~10 minutes, then 20~30.')
})

test('the lines that a person typed stay apart', async () => {
  const texts = ['One\ntwo', '**One**\ntwo\n- three\nfour']
  const { container } = render(texts.map((text) => <AgentMarkdown key={text} text={text} isTyped />))
  await expect.poll(() => container.querySelector('li')?.innerText).toBe('three\nfour')
  expect([...container.querySelectorAll('p')].map((paragraph) => paragraph.innerText)).toEqual(['One\ntwo', 'One\ntwo'])
})

test('the bar of a quote and the points of a list stand where their words begin', async () => {
  const { container } = render(<AgentMarkdown text={'> שלום\n\n- אחד\n\n- שתיים\n\n> Hello\n>\n> שלום'} />)
  const directions = () =>
    Array.from(container.querySelectorAll('blockquote, ul, p'), (block) => getComputedStyle(block).direction).join(' ')
  await expect.poll(directions).toBe('rtl rtl rtl rtl rtl ltr ltr rtl')
})

test('what nothing can open is no link, and the screen may take a click over', async () => {
  const open = vi.fn()
  const { container } = render(
    <AgentMarkdown
      text="[a](javascript:alert(1)) [b](https://tern.example/x) [c](docs/plan.md) <img src=x onerror=alert(1)>"
      onOpenLink={open}
    />,
  )
  await expect.poll(() => container.querySelector('a[href="https://tern.example/x"]')).toBeTruthy()
  expect(container.innerHTML).not.toMatch(/javascript:|onerror/)
  expect(container.querySelectorAll('a')).toHaveLength(1)
  await userEvent.click(page.getByRole('link', { name: 'b' }))
  expect(open).toHaveBeenCalledExactlyOnceWith('https://tern.example/x')
})

test("a file on the agent's computer goes by its name", async () => {
  const { container } = render(
    <AgentMarkdown text="[The list](sandbox:/data/list.csv) and ![a chart](file:///a.png)" />,
  )
  await expect.poll(() => container.querySelector('span')?.title).toBe('sandbox:/data/list.csv')
  expect(container.textContent).toBe('The list and a chart')
})

test.each([
  ['quotes', '>', 'blockquote'],
  ['lists', '- ', 'ul'],
  ['numbers', '1. ', 'ol'],
])('what nests too deeply goes on as text: %s', async (_, mark, tag) => {
  const rule = `${mark.repeat(40)}end`
  const { container } = render(<AgentMarkdown text={`${mark.repeat(3000)}end\n\n${fence('', rule)}`} />)
  await expect.poll(() => container.querySelectorAll(tag).length).toBe(12)
  const [deep] = container.querySelectorAll(`${tag} p, li:not(:has(li))`)
  expect(deep!.textContent.trim()).toBe(`${mark.repeat(2988)}end`)
  expect(container.querySelector('pre')!.textContent.trim()).toBe(rule)
})

/** Processor time of the page's own thread in milliseconds. Unlike a clock, it stands still while other programs run. */
async function workedMs(): Promise<number> {
  const { metrics } = await cdp().send('Performance.getMetrics')
  return metrics.find(({ name }) => name === 'ThreadTime')!.value * 1000
}

test('a long pasted line does not hold the page up', async () => {
  await cdp().send('Performance.enable')
  const { container, rerender } = render(<AgentMarkdown text="**Ready**" isTyped />)
  await expect.poll(() => container.querySelector('strong')).toBeTruthy()
  const lines = ['*a', '~a', '[^1]', '{"fare_id":[1,2]},', 'function a(b,c){return b[c]*d&&e<f;}', '\n']
  for (const line of lines) {
    rerender(<AgentMarkdown key={line} text={`a${line.repeat(93_000 / line.length)}end`} isTyped />)
    const start = await workedMs()
    flushSync(() => container.querySelector('button')!.click())
    expect(container.textContent.endsWith('end')).toBe(true)
    // Each took from five seconds to half a minute when its time grew with the square of its length.
    expect((await workedMs()) - start, line).toBeLessThan(3000)
  }
  rerender(<AgentMarkdown text={'So it is\n\n \n'} />)
  expect(container.querySelectorAll('p')).toHaveLength(1)
})

const wide = `|${'a|'.repeat(90)}\n|${'-|'.repeat(90)}\n`

test.each([
  ['a word without an end', 'x'.repeat(200_000)],
  ['a list without an end', '- a\n'.repeat(50_000)],
  ['hundreds of short paragraphs', 'So it *is*.\n\n'.repeat(2000)],
  ['a table whose rows are shorter than its head', `${wide}${'|b\n'.repeat(33_000)}`],
])('of a text that would hold the page up, the beginning is drawn: %s', async (_, text) => {
  const { container, rerender } = render(<AgentMarkdown text="**Ready**" />)
  await expect.poll(() => container.querySelector('strong')).toBeTruthy()
  rerender(<AgentMarkdown key="long" text={text} />)
  expect(container.querySelectorAll('*').length).toBeLessThan(20_000)
  expect(container.textContent.length).toBeLessThan(20_100)
  await expect.element(page.getByRole('button', { name: 'Show all' })).toBeInTheDocument()
})
