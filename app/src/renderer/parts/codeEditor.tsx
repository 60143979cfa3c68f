// The element in which every longer text is written: notes in Markdown, templates in HTML, scripts. Its host knows only
// attributes, a few methods and four events.

import { closeBrackets, closeBracketsKeymap } from '@codemirror/autocomplete'
import { defaultKeymap, history, historyKeymap, indentWithTab } from '@codemirror/commands'
import { html } from '@codemirror/lang-html'
import { javascript } from '@codemirror/lang-javascript'
import { markdown, markdownLanguage } from '@codemirror/lang-markdown'
import { bracketMatching, indentOnInput, syntaxHighlighting } from '@codemirror/language'
import { highlightSelectionMatches, searchKeymap } from '@codemirror/search'
import { Annotation, Compartment, EditorState, Transaction, type Extension } from '@codemirror/state'
import {
  crosshairCursor,
  drawSelection,
  dropCursor,
  EditorView,
  highlightActiveLine,
  highlightSpecialChars,
  keymap,
  placeholder,
  rectangularSelection,
} from '@codemirror/view'
import { tagHighlighter, tags } from '@lezer/highlight'
import { useEffectEvent, useLayoutEffect, useRef, type DetailedHTMLProps, type HTMLAttributes } from 'react'
import { handlebarsMarks, marking, mathMarks, tableMarks } from './editorMarks.ts'
import { useStore } from '../state/store.ts'
import { shownThemeIsDark } from '../state/theme.ts'
import styles from '../styles/code.css?inline'

/**
 * The nearest tag decides the class: a third-level heading has no entry of its own and falls back
 * to `tok-name` from `heading`. Levels one and two have their own entries, which replace that one,
 * so they name `tok-name` again.
 */
const tokens = tagHighlighter([
  { tag: [tags.tagName, tags.heading, tags.definition(tags.variableName)], class: 'tok-name' },
  {
    tag: [
      tags.link,
      tags.url,
      tags.processingInstruction,
      tags.function(tags.variableName),
      tags.function(tags.propertyName),
    ],
    class: 'tok-link',
  },
  { tag: tags.operator, class: 'tok-operator' },
  { tag: [tags.attributeName, tags.number, tags.bool, tags.null, tags.atom, tags.className], class: 'tok-value' },
  { tag: tags.keyword, class: 'tok-keyword' },
  { tag: [tags.string, tags.regexp, tags.special(tags.propertyName)], class: 'tok-string' },
  { tag: tags.inserted, class: 'tok-inserted' },
  { tag: tags.comment, class: 'tok-comment' },
  { tag: tags.invalid, class: 'tok-invalid' },
  { tag: tags.heading1, class: 'tok-name tok-heading1' },
  { tag: tags.heading2, class: 'tok-name tok-heading2' },
  { tag: tags.emphasis, class: 'tok-emphasis' },
  { tag: tags.strong, class: 'tok-strong' },
  { tag: tags.strikethrough, class: 'tok-strike' },
  { tag: tags.quote, class: 'tok-quote' },
  { tag: tags.contentSeparator, class: 'tok-rule' },
])

const MARKDOWN: Extension = [
  markdown({ base: markdownLanguage }),
  marking(tableMarks),
  marking(mathMarks),
  EditorView.contentAttributes.of({ spellcheck: 'true', autocorrect: 'off', autocapitalize: 'off' }),
]
/**
 * Markdown has no entry: `#configure` falls back to it for every name not found here, and for a
 * missing attribute.
 */
const LANGUAGES: Record<string, Extension> = { html: [html(), marking(handlebarsMarks)], javascript: javascript() }

/** Marks a change that the host made, which it need not be told of. */
const fromHost = Annotation.define<boolean>()

/**
 * Each name is at once an attribute and a key of `#parts`. `attributeChangedCallback` casts to
 * this type unchecked, so an observed attribute must be listed here unless it is handled there by
 * itself, as `value` and `min-height` are.
 */
type Exchangeable = 'label' | 'placeholder' | 'readonly' | 'language' | 'theme'

class TqCodeEditor extends HTMLElement {
  static observedAttributes = ['value', 'label', 'placeholder', 'theme', 'readonly', 'min-height', 'language']

  /**
   * Exists only while the element is in the page. Outside that time, reading falls back to the
   * `value` attribute, and setting or inserting text does nothing.
   */
  editorView: EditorView | undefined
  /** The parts of the configuration that an attribute exchanges without touching text, history or selection. */
  #parts: Record<Exchangeable, Compartment> = {
    label: new Compartment(),
    placeholder: new Compartment(),
    readonly: new Compartment(),
    language: new Compartment(),
    theme: new Compartment(),
  }

  get value(): string {
    return this.editorView?.state.doc.toString() ?? this.getAttribute('value') ?? ''
  }
  set value(text: string) {
    this.setValue(text)
  }

  getValue(): string {
    return this.value
  }

  /**
   * Replaces the whole text, even by an equal one, so both callers in this file compare first. The
   * change is marked as the host's and raises no `tq-input`. Without a view the text is dropped.
   */
  setValue(text: string): void {
    const { editorView: view } = this
    if (!view) return
    view.dispatch({
      changes: { from: 0, to: view.state.doc.length, insert: text },
      // Undo must not go back to the empty editor that the first text came into.
      annotations: [fromHost.of(true), Transaction.addToHistory.of(view.state.doc.length > 0)],
    })
  }

  /**
   * Puts the text in place of every selected range. Unlike `setValue`, this change isn't marked as
   * the host's, so `tq-input` tells the host of it.
   */
  insertAtCursor(text: string): void {
    this.editorView?.dispatch(this.editorView.state.replaceSelection(text))
    this.focus()
  }

  override focus(): void {
    this.editorView?.focus()
  }

  /**
   * Builds the view from the attributes as they stand now, since changes to most of them were
   * ignored until here. An element that is moved comes through here again: its shadow root
   * outlives the removal and a second `attachShadow` would throw, so the root is reused and its
   * content replaced.
   */
  connectedCallback(): void {
    if (this.editorView) return
    const root = this.shadowRoot ?? this.attachShadow({ mode: 'open' })
    const style = document.createElement('style')
    style.textContent = styles
    const parent = document.createElement('div')
    parent.id = 'editor'
    root.replaceChildren(style, parent)
    this.#setMinHeight()
    // Each part is wrapped in its own compartment, or a later `reconfigure` would find nothing to
    // exchange.
    const part = (name: Exchangeable) => this.#parts[name].of(this.#configure(name))
    this.editorView = new EditorView({
      parent,
      root,
      doc: this.getAttribute('value') ?? '',
      extensions: [
        highlightSpecialChars(),
        history(),
        drawSelection(),
        dropCursor(),
        EditorState.allowMultipleSelections.of(true),
        indentOnInput(),
        syntaxHighlighting(tokens),
        bracketMatching(),
        closeBrackets(),
        rectangularSelection(),
        crosshairCursor(),
        highlightActiveLine(),
        highlightSelectionMatches(),
        EditorView.lineWrapping,
        keymap.of([...closeBracketsKeymap, ...defaultKeymap, ...searchKeymap, ...historyKeymap, indentWithTab]),
        part('theme'),
        part('label'),
        part('readonly'),
        part('placeholder'),
        part('language'),
        EditorView.updateListener.of(update => {
          // One marked transaction silences the whole update.
          if (update.docChanged && !update.transactions.some(transaction => transaction.annotation(fromHost)))
            this.#tell('tq-input', this.value)
        }),
        EditorView.domEventHandlers({
          // Told at once: a page that is about to close sends no later edit.
          focus: () => this.#tell('tq-focus'),
          blur: () => this.#tell('tq-blur'),
          dragover: event => this.#overFiles(event),
          // Moving between elements inside the editor also raises this event. Only when the
          // pointer enters something outside, or nothing at all, does the highlight go.
          dragleave: (event, view) => {
            if (!view.dom.contains(event.relatedTarget as Node | null)) view.dom.classList.remove('tq-drop-hover')
          },
          drop: event => this.#dropFiles(event),
        }),
      ],
    })
  }

  /**
   * Clearing the field is what lets `connectedCallback` build a new view if the element returns.
   * That one starts from the `value` attribute, not from what was typed.
   */
  disconnectedCallback(): void {
    this.editorView?.destroy()
    this.editorView = undefined
  }

  attributeChangedCallback(name: string, _: string | null, value: string | null): void {
    if (name === 'min-height') return this.#setMinHeight()
    if (!this.editorView) return
    if (name === 'value') {
      // A host that writes each `tq-input` back would otherwise have the text replaced under the
      // cursor at every key.
      if ((value ?? '') !== this.value) this.setValue(value ?? '')
    } else {
      const part = name as Exchangeable
      this.editorView.dispatch({ effects: this.#parts[part].reconfigure(this.#configure(part)) })
    }
  }

  /**
   * Reads the attribute afresh and gives the extension for it; an empty list switches the part
   * off.
   */
  #configure(part: Exchangeable): Extension {
    const value = this.getAttribute(part)
    switch (part) {
      case 'label':
        return value ? EditorView.contentAttributes.of({ 'aria-label': value }) : []
      case 'placeholder':
        return value ? placeholder(value) : []
      case 'readonly':
        // Presence counts, not the value: an empty string makes it read-only, and only removing
        // the attribute undoes that. `setValue` still works then, as neither setting stops a
        // dispatched change.
        return value === null ? [] : [EditorState.readOnly.of(true), EditorView.editable.of(false)]
      case 'language':
        return LANGUAGES[value ?? ''] ?? MARKDOWN
      case 'theme': {
        // Anything but `dark` or `light` follows the page: with no attribute on a dark page the
        // editor is dark, with `light` it is not. The page is asked only when the part is
        // configured, so a later change there isn't noticed by itself.
        const page = document.documentElement.dataset.theme
        return EditorView.darkTheme.of((value === 'dark' || value === 'light' ? value : page) === 'dark')
      }
    }
  }

  /**
   * Needs no view, as it sets a property on the element itself; hence it is handled before the
   * check for one.
   */
  #setMinHeight(): void {
    this.style.setProperty('--min-height', this.getAttribute('min-height') ?? '180px')
  }

  #tell(event: string, detail?: unknown): void {
    this.dispatchEvent(new CustomEvent(event, { detail, bubbles: true, composed: true }))
  }

  /**
   * Cancelling the event is what permits a drop here. For dragged text it returns false, which
   * leaves the event to the editor's own handling.
   */
  #overFiles(event: DragEvent): boolean {
    if (!event.dataTransfer?.types.includes('Files')) return false
    event.dataTransfer.dropEffect = 'copy'
    event.preventDefault()
    this.editorView?.dom.classList.add('tq-drop-hover')
    return true
  }

  #dropFiles(event: DragEvent): boolean {
    this.editorView?.dom.classList.remove('tq-drop-hover')
    const files = [...(event.dataTransfer?.files ?? [])]
    if (!files.length) return false
    event.preventDefault()
    // Boxes around the editor don't get the native drop as well; they can still hear `tq-drop`,
    // which bubbles.
    event.stopPropagation()
    this.#tell('tq-drop', { files })
    return true
  }
}

// Defining a name twice throws, which would happen if this module were evaluated again.
if (!customElements.get('tq-code-editor')) customElements.define('tq-code-editor', TqCodeEditor)

declare module 'react' {
  namespace JSX {
    interface IntrinsicElements {
      'tq-code-editor': DetailedHTMLProps<HTMLAttributes<TqCodeEditor>, TqCodeEditor> & {
        label?: string
        language?: string
        theme?: string
        placeholder?: string
        readonly?: ''
        'min-height'?: string
      }
    }
  }
}

/**
 * Wraps the element for React. The text doesn't go through the `value` attribute but through
 * `setValue`, and comes back by `tq-input` and `tq-blur`.
 */
export function CodeEditor(props: {
  /** Its name for those who don't see what it stands under. */
  label: string
  value: string
  onChange: (text: string) => void
  /** Gets the text as it is: the page may not have drawn the last keys yet. */
  onBlur?: (text: string) => void
  language?: 'markdown' | 'html' | 'javascript'
  placeholder?: string
  readOnly?: boolean
  minHeight?: string
  autoFocus?: boolean
}) {
  const { value, language = 'markdown', placeholder: hint, readOnly = false, minHeight, autoFocus = false } = props
  const theme = useStore(state => state.settings.theme)
  const element = useRef<TqCodeEditor>(null)
  // As effect events, both handlers call the callbacks of the latest render, though the listeners
  // are not attached anew when those change.
  const onInput = useEffectEvent((event: Event) => props.onChange((event as CustomEvent<string>).detail))
  const onBlur = useEffectEvent(() => props.onBlur?.(element.current!.value))

  // Runs once the element is in the page and has its view; earlier, the text would be lost. After
  // typing makes `ab` into `abc` and the host passes `abc` back, both are equal and cursor and
  // history stay untouched.
  useLayoutEffect(() => {
    const editor = element.current!
    if (editor.value !== value) editor.setValue(value)
  }, [value])

  useLayoutEffect(() => {
    const editor = element.current!
    if (autoFocus) editor.focus()
    editor.addEventListener('tq-input', onInput)
    editor.addEventListener('tq-blur', onBlur)
    return () => {
      editor.removeEventListener('tq-input', onInput)
      editor.removeEventListener('tq-blur', onBlur)
    }
  }, [autoFocus])

  return (
    <tq-code-editor
      ref={element}
      label={props.label}
      language={language}
      theme={shownThemeIsDark(theme) ? 'dark' : 'light'}
      {...(hint && { placeholder: hint })}
      {...(readOnly && { readonly: '' as const })}
      {...(minHeight && { 'min-height': minHeight })}
    />
  )
}
