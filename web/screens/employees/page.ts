import { EditorView } from "../../widgets/editorView.ts";

/** The list of people, and what takes its place: the editor, and the two histories of a person. */
export const view = new EditorView();
