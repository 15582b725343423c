import { expect, test } from 'vitest'
import { shortcutFor, shortcutLabel } from './shortcuts.ts'

document.body.innerHTML = `
  <div contenteditable="true"><p id="document">Text</p></div>
  <fieldset aria-label="Message composer"><div contenteditable="true" id="composer"></div></fieldset>
  <input id="field">
  <div class="xterm"><textarea id="shell"></textarea></div>`

test.each([
  ['linux', 'k', 'field', 'ctrlKey', 'command-menu'],
  ['linux', 'K', 'field', 'ctrlKey', 'command-menu'],
  ['linux', 'k', 'field', 'metaKey', null],
  ['darwin', 'k', 'field', 'metaKey', 'command-menu'],
  ['darwin', 'k', 'field', 'ctrlKey', null],
  ['darwin', 'k', 'field', 'ctrlKey metaKey', null],
  ['linux', 'k', 'field', 'ctrlKey shiftKey', null],
  ['linux', 'k', 'field', 'ctrlKey altKey', null],
  ['linux', 'k', 'field', 'ctrlKey repeat', null],
  ['linux', 'b', 'field', 'ctrlKey', 'toggle-sidebar'],
  ['linux', 'b', 'composer', 'ctrlKey', 'toggle-sidebar'],
  ['linux', 'b', 'document', 'ctrlKey', null],
  ['linux', 'k', 'document', 'ctrlKey', 'command-menu'],
  ['linux', 'k', 'shell', 'ctrlKey', null],
  ['darwin', 'k', 'shell', 'metaKey', 'command-menu'],
  // Keyboards of other scripts, and a Latin one with its letters in other places.
  ['linux', 'k л KeyK', 'field', 'ctrlKey', 'command-menu'],
  ['linux', 'b נ KeyB', 'field', 'ctrlKey', 'toggle-sidebar'],
  ['linux', 'k k KeyV', 'field', 'ctrlKey', 'command-menu'],
  ['linux', 't t KeyK', 'field', 'ctrlKey', null],
])('%s: %s in the %s with %s gives %s', (platform, pressed, target, modifiers, shortcut) => {
  const [letter, key = letter, code] = pressed.split(' ')
  const press = new KeyboardEvent('keydown', {
    key,
    code,
    keyCode: letter!.toUpperCase().charCodeAt(0),
    bubbles: true,
    ...Object.fromEntries(modifiers.split(' ').map((modifier) => [modifier, true])),
  })
  document.getElementById(target)!.dispatchEvent(press)
  expect(shortcutFor(press, platform)).toBe(shortcut)
})

test('the keys as each system writes them', () => {
  expect([shortcutLabel('b', 'darwin'), shortcutLabel('b', 'win32')]).toEqual(['⌘B', 'Ctrl+B'])
})
