#!/usr/bin/env node
// The English texts that the window shows, and their translations in assets/locales.
//   tools/texts.mjs          lists the texts
//   tools/texts.mjs update   adds new ones to all languages, still in English, and removes those that are gone
//   tools/texts.mjs check    fails when a language isn't complete
import { readFileSync, readdirSync, writeFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

process.chdir(fileURLToPath(new URL('..', import.meta.url)));
const locales = 'assets/locales/';

// A literal is a text when one of these is given it.
const functions = /\b(?:tr|tr_args|told|tell_setting|change_settings)\(/;
// Here tables hold texts, too: every literal that reads like one is.
const tables = ['src/views/', 'src/app/app.cpp', 'src/config/providers.h', 'src/project/git_actions.cpp',
  'src/project/suggestions.cpp', 'src/store/folio_content.cpp', 'src/ui/effort_slider.cpp', 'src/ui/theme.cpp',
  'engine/acp/options/modes.cpp', 'engine/acp/options/slash_table.cpp', 'engine/acp/serve/user_questions.cpp'];
const readsLikeText = /^([A-Z][a-z]|[A-Z]+ \w|\{\w+\} |\d+ \w)/;
const reasons = 'engine/base/error_text.cpp';  // "the disk is full"
const noTables = ['src/views/composer/greeting.cpp', 'src/views/markdown/math.cpp'];  // greetings are English only
const forOthers = ['src/tools/', 'src/commands/'];  // the agent and the command line
const noTexts = new RegExp('^(' + [
  'Ctrl.*', 'Enter', 'Picker', 'Pods', 'DerivedData', 'DeepSeek', 'LM Studio', 'OpenRouter', 'OpenAI Responses',
  'Anthropic', 'English', 'Geist', 'Quorvel', 'Beta', 'Next\\.js', 'Astro', 'Vite', 'React', 'Cargo\\.toml',
  'Package\\.swift', 'Dockerfile', 'Extra high', 'Role: ', '\\w+ ', 'Sent to ', '.*(TARV_|PreCompact|HOME|SSL_).*',
].join('|') + ')$');

const token = new RegExp([/\/\/[^\n]*|#include[^\n]*|R"(\w*)\(.*?\)\1"|'(?:[^'\\]|\\.)+'/,
  /"(?<literal>(?:[^"\\\n]|\\.)*)"/, new RegExp(`(?<given>${functions.source})`), /(?<bracket>[(){}])/,
  /\w+(?:'\w+)*|\S/].map((part) => part.source).join('|'), 'gs');

function* textsOf(code, inTables) {
  let literal = '';
  const open = [];
  for (const { groups } of code.matchAll(token)) {
    if (groups.literal !== undefined) {
      literal += groups.literal;
      continue;
    }
    const pattern = inTables ?? (open.includes('given') ? readsLikeText : undefined);
    if (literal && (open.at(-1) === 'given' || (pattern?.test(literal) && !noTexts.test(literal)))) {
      yield JSON.parse(`"${literal}"`);
    }
    literal = '';
    if (groups.given) open.push('given');
    else if (groups.bracket === '(' || groups.bracket === '{') open.push(groups.bracket);
    else if (groups.bracket) open.pop();
  }
}

function allTexts() {
  const isIn = (path, places) => places.some((place) => path.startsWith(place));
  const files = readdirSync('src', { recursive: true }).map((name) => `src/${name}`)
    .concat(tables.filter((path) => path.startsWith('engine/')))
    .filter((path) => /(?<!_test)\.(cpp|h)$/.test(path) && !isIn(path, forOthers));
  const found = new Set(textsOf(readFileSync(reasons, 'utf8'), / /));
  for (const path of files) {
    const inTables = isIn(path, tables) && !isIn(path, noTables) ? readsLikeText : undefined;
    for (const text of textsOf(readFileSync(path, 'utf8'), inTables)) found.add(text);
  }
  return [...found].sort();
}

function read(file) {
  try {
    return JSON.parse(readFileSync(locales + file, 'utf8'));
  } catch (error) {
    throw new Error(`${file}: ${error.message}`);
  }
}
const placeholders = (text) => [...new Set(text.match(/\{\w+\}/g))].sort().join(' ');

// What is wrong with a language, a line each.
function faults(translations, texts) {
  if (Array.isArray(translations) || Object.values(translations).some((text) => typeof text !== 'string')) {
    return ['is no flat object of texts'];
  }
  return [
    ...texts.filter((text) => !(text in translations)).map((text) => `lacks "${text}"`),
    ...Object.entries(translations).flatMap(([text, translation]) => [
      !texts.includes(text) && `has "${text}", which the window doesn't show`,
      placeholders(text) !== placeholders(translation) && `changes the placeholders of "${text}"`,
      text.includes('Tarv') && !translation.includes('Tarv') && `doesn't name Tarv in "${text}"`,
    ]).filter(Boolean),
  ];
}

const texts = allTexts();
const [command] = process.argv.slice(2);
if (command === 'update') {
  for (const file of readdirSync(locales)) {
    const before = read(file);
    const now = Object.fromEntries(texts.map((text) => [text, before[text] ?? text]));
    writeFileSync(locales + file, JSON.stringify(now, null, 1).replace(/^ /gm, '') + '\n');
  }
} else if (command === 'check') {
  const found = {};  // the languages of each fault
  for (const file of readdirSync(locales)) {
    for (const fault of faults(read(file), texts)) (found[fault] ??= []).push(file);
  }
  if (Object.keys(found).length > 0) {
    for (const [fault, files] of Object.entries(found)) console.error(`${files.join(' ')} ${fault}`);
    console.error('\n`tools/texts.mjs update` adds and removes texts in all languages; then translate the new ones.');
    process.exit(1);
  }
} else {
  console.log(JSON.stringify(texts, null, 1));
}
