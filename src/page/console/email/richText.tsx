import {
  type ChainedCommands,
  type Editor,
  EditorContent,
  type JSONContent,
  useEditor,
  useEditorState,
} from "@tiptap/react";
import StarterKit from "@tiptap/starter-kit";
import { useState } from "react";
import { Button } from "../../ui/index.ts";
import { LineField } from "../widgets/formFields.tsx";
import { isBroadcastLink } from "./draft.ts";
import { editorHtml } from "./pastedHtml.ts";
import "./richText.css";

/** Only what a broadcast document can hold. */
const EXTENSIONS = [
  StarterKit.configure({
    code: false,
    codeBlock: false,
    horizontalRule: false,
    strike: false,
    underline: false,
    orderedList: false,
    // Otherwise the editor adds an empty line after a list. "Select all" would include that line, which is no part of
    // the list, and so "Bullets" could not undo the list.
    trailingNode: false,
    heading: { levels: [2] },
    link: { openOnClick: false, autolink: false, defaultProtocol: "https" },
  }),
];

const TOOLS: [label: string, name: string, toggle?: (chain: ChainedCommands) => ChainedCommands][] = [
  ["Bold", "bold", (chain) => chain.toggleBold()],
  ["Italic", "italic", (chain) => chain.toggleItalic()],
  ["Heading", "heading", (chain) => chain.toggleHeading({ level: 2 })],
  ["Bullets", "bulletList", (chain) => chain.toggleBulletList()],
  ["Quote", "blockquote", (chain) => chain.toggleBlockquote()],
  ["Link", "link"],
];

interface RichTextProps {
  label: string;
  /** The text to begin with. Later changes of this property are ignored, as the editor holds the text itself. */
  value: JSONContent;
  onChange: (body: JSONContent) => void;
}

export function RichText({ label, value, onChange }: RichTextProps) {
  const [content] = useState(value);
  const [linkRowOpenings, setLinkRowOpenings] = useState(0);
  const editor = useEditor({
    extensions: EXTENSIONS,
    content,
    // The content policy refuses injected styles; the few that the editor needs are in our style sheet.
    injectCSS: false,
    editorProps: {
      attributes: { role: "textbox", "aria-label": label, "aria-multiline": "true" },
      transformPastedHTML: editorHtml,
    },
    onUpdate: ({ editor }) => onChange(editor.getJSON()),
  });
  const pressed = useEditorState({
    editor,
    selector: () => TOOLS.map(([, name]) => editor.isActive(name)),
  });

  return (
    <div className="rich-text">
      <fieldset aria-label={`${label} formatting`}>
        {TOOLS.map(([tool, , toggle], index) => (
          <Button
            key={tool}
            size="small"
            variant="ghost"
            aria-pressed={pressed[index]}
            onMouseDown={(event) => event.preventDefault()}
            onClick={() =>
              // "Select all" selects the document itself, for which the editor cannot undo a quote. So the same range is
              // selected as text first.
              toggle
                ? toggle(editor.chain().focus().setTextSelection(editor.state.selection)).run()
                : setLinkRowOpenings(linkRowOpenings + 1)
            }
          >
            {tool}
          </Button>
        ))}
      </fieldset>
      {linkRowOpenings > 0 && (
        <LinkRow key={linkRowOpenings} editor={editor} onClose={() => setLinkRowOpenings(0)} />
      )}
      <EditorContent editor={editor} />
    </div>
  );
}

function LinkRow({ editor, onClose }: { editor: Editor; onClose: () => void }) {
  const [address, setAddress] = useState<string>(editor.getAttributes("link").href ?? "");
  const [error, setError] = useState<string>();

  function link(href: string) {
    if (href && !isBroadcastLink(href)) return setError("A link must start with https:// or mailto:.");
    editor.chain().focus().extendMarkRange("link").run();
    // With nothing selected, the one letter that is typed next would become the link.
    if (!editor.state.selection.empty)
      (href ? editor.chain().setLink({ href }) : editor.chain().unsetLink()).run();
    onClose();
  }

  return (
    <form
      className="rich-text-link"
      onSubmit={(event) => {
        event.preventDefault();
        link(address.trim());
      }}
    >
      <LineField
        label="Link address"
        placeholder="https://velmora.app/changelog"
        autoFocus
        spellCheck={false}
        value={address}
        error={error}
        hint={
          !error && "Only https and mailto addresses are sent, because nothing else opens in a mail client."
        }
        onChange={(typed) => {
          setAddress(typed);
          setError(undefined);
        }}
      />
      <div className="vl-actions rich-text-link-buttons">
        <Button type="submit">Apply</Button>
        <Button onClick={() => link("")}>Remove</Button>
        <Button variant="ghost" onClick={() => editor.commands.focus() && onClose()}>
          Cancel
        </Button>
      </div>
    </form>
  );
}
