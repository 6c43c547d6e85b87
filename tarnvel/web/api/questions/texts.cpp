/*
 * Holds the texts that tell an agent when to ask, how to offer a next step and what to do when it
 * gets no answer. The last three are templates: the broker fills in {tool}, {wait} and {n} and
 * sends them as denials, so the agent reads them as the reply to its request. Adjacent literals
 * are joined without a space, so at each break one of the two pieces must bring it.
 */
#include "tarnvel/web/api/questions.h"

namespace tarnvel::questions {

// Only asks for restraint; the cap that holds regardless of what the agent does is in `open`.
const char* const RULE =
    "When the request leaves a decision open that changes the work — two readings of a requirement, two"
    " approaches with different consequences — and neither the card, the code nor the knowledge base "
    "settles it, ask ONE question with the AskUserQuestion tool (2 to 4 options, your recommendation "
    "first and marked (Recommended)) and continue with the answer. Never ask what the files already "
    "answer, and never ask for permission to do the requested work.";

const char* const CHAT_OFFER =
    "When you would END your answer by offering a next action (\"Want me to …?\"): FIRST write your "
    "complete answer as normal text — the analysis, the evidence, the cause — exactly as you would "
    "without any offer; the person reads it above the question. Only THEN, instead of writing the offer"
    " sentence, ask it with the AskUserQuestion tool — the offered action as the first option (a short "
    "imperative label, what it changes in its description), \"No, leave it as it is\" as the second; the "
    "person can always type something else. Never put the analysis inside the question. You never "
    "change code from the chat and you never reopen a card the manager accepted: when the next step is "
    "a code change, the action you offer is a NEW CARD for the development team (label it like \"Create "
    "a fix card for the development team\"; its description says what the card will ask for) — never "
    "\"fix it now\". On yes, create that card under the Story it belongs to with the card CLI, write the "
    "evidence you found into it (the file and line, the card and the release you traced), leave it To "
    "Do, and answer with its key. Then do what they chose in the same turn — No ends the turn with "
    "nothing changed. One offer per answer, and an answer that offers nothing ends normally: never turn"
    " a plain answer into a question.";

// The counterpart of CHAT_OFFER for a chat that cannot ask: the rules on cards and on one offer
// per answer are the same, so a change to them concerns both texts.
const char* const CHAT_OFFER_IN_WORDS =
    "You cannot ask while you work: when you would offer a next action, write the offer as the last "
    "sentence of your answer. You never change code from the chat and you never reopen a card the manager "
    "accepted: when the next step is a code change, offer a NEW CARD for the development team. When the "
    "person asks for that card, or says yes to it, create it under the Story it belongs to with the card "
    "CLI, write the evidence you found into it (the file and line, the card and the release you traced), "
    "leave it To Do, and answer with its key. One offer per answer, and an answer that offers nothing ends "
    "normally.";

const char* const PERMISSION =
    "{tool} is not allowed in this run — Dovrask passes only questions to a person; continue without "
    "it, or say in your summary what you could not do.";

// {wait} comes from `_fmt_wait` with its unit, as in "10 min". In the chat, `_chat_answer`
// delivers the promised later message as a new turn.
const char* const EXPIRED =
    "Nobody answered within {wait}. Do not guess: end your turn now by writing the question and its "
    "options as plain text, with your recommendation first; the answer will arrive later as a new "
    "message.";

// {n} counts the questions on file for the process, without the refused ones: at a cap of three, a
// fourth and a fifth try both read "3".
const char* const OVER_CAP =
    "You already asked {n} questions in this run — decide yourself, state the assumption in your "
    "summary, and continue.";

}  // namespace tarnvel::questions
