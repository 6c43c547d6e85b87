// The dialogs of the other views as they open, and then filled in and refused: they keep what was typed.
import { journey, tryDialogs } from './board.js';

const WORDS = 'People want the bench on Saturdays, and nobody should have to queue for it.';

const pickFile = ({ page }) =>
  page
    .locator('input[type=file]')
    .setInputFiles({ name: 'prices.md', mimeType: 'text/markdown', buffer: Buffer.from('Drill: 2') });

const MATERIAL = 'view=knowledge&tab=material';

const fileBug = (board) =>
  board.edit(board.cardFile('TS-9'), (text) => text.replace(/issueType: .*/, 'issueType: Bug'));

journey('the dialogs of knowledge, files and settings', { prepare: fileBug }, (board) =>
  tryDialogs(board, [
    ['add to a section', 'view=plan', ['Add cards to Lending desk'], { 'What is to be done?': WORDS }],
    ['build knowledge', 'view=knowledge', [/^(Build|Update) knowledge/]],
    ['work material in', MATERIAL, ['Work it in'], { Anything: 'The first evening was a holiday.' }],
    ['mark as seen', MATERIAL, [/^Mark as seen/], { Note: 'Nothing new in it' }],
    ['add by path', MATERIAL, ['Add by path'], { 'Its full path': '/nowhere/prices.md' }, /nowhere/],
    ['remove material', MATERIAL, [/^Remove /]],
    ['upload', 'view=files', [pickFile], { 'What it is': 'What tools cost', Folder: 'desk' }],
    ['new section', 'view=settings', ['New section'], { Name: 'Workshop' }],
    ['rename a section', 'view=settings', ['Rename Lending desk'], { Name: 'The desk' }],
    ['move cards', 'view=settings&tab=workflow', ['Actions for Done', 'Move its cards…']],
    ['rename a type', 'view=settings&tab=types', ['Rename Bug'], { Name: 'Task' }, /Task/],
    ['remove a type', 'view=settings&tab=types', ['Remove Bug']],
    ['rename a label', 'view=settings&tab=labels', ['Rename mail'], { Name: 'tablet' }, /tablet/],
    ['remove a label', 'view=settings&tab=labels', ['Remove mail']],
    ['fresh chat', '', ['Chat', 'Start afresh']],
  ]),
);
