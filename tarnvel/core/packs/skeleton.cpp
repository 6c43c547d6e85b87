/*
 * Holds the text from which a new `pack.yml` is made, as one constant with named places for the
 * values. Besides being a template it is a working document: once filled with a valid id it has to
 * pass `_validate`, so a change to the required keys, the stages or the allowed keys there must be
 * followed here. Optional blocks stand in it as YAML comments, which the loader does not see, so
 * an author can switch one on by removing the `#`.
 */
#include "tarnvel/core/packs/shared.h"

namespace tarnvel::packs {

// A name directly inside braces, such as `{id}` or `{card_type}`, is a place to fill; the braces
// of YAML mappings have a blank after them, as in `{ name: To Do`, and must keep it to stay
// distinct. `{card_type}` stands in a commented example too. To Do, Revise and Done supply the
// three stages that `_require_anchor_stages` demands, and the card type has no statuses of its
// own, so it relies on them. `sections: []` has to stay because the key is required. The raw
// string ends at its delimiter, so quotes and parentheses need no escaping.
const char* const PACK_SKELETON = R"pack(# {title} — Tarnvel template pack, scaffolded by `tarnvel pack new`.
#
# Spec: docs/specs/pack-format.md §5 — this skeleton is spec-conformant and loads as-is.
# Edit the card type / fields / body sections / section blueprint for your mission, then run
#     tarnvel pack validate "<path to this file>"
# which runs the SAME fail-loud loader the engine uses (a typo names the offending entry).
# A published version is immutable (roadmap G2): ship template edits as a new version dir
# (../2/pack.yml), never mutate this one.

pack: 1                        # pack FORMAT version (this spec = 1) — do not change
id: {id}                     # kebab-case unique id; MUST match the directory name (.../{folder}/1/pack.yml)
version: 1                     # this pack's own version (integer)
domain: {domain}             # wizard level 1 — "What business are you in?" (groups the library)
task_type: {task_type}       # wizard level 2 — "What mission?"
name: {name}                 # display name shown in the use-case library
description: ""                # optional one-liner for the catalog card
category: ""                   # OPTIONAL broad grouping above domain (e.g. "Finance") — discovery metadata only (§5.1)
keywords: []                   # OPTIONAL short search terms for browse/search — discovery metadata only (§5.1)

# OPTIONAL business questionnaire (§5.6) — captured ONCE at hub creation (before any card) and
# persisted to the hub's tarnvel.yml `business:` block. Reuses the §5.2 field-type catalog. Fill
# this in for missions that need business facts up front (a company's legal name, a fiscal year…);
# leave it commented out otherwise — the skeleton loads clean with the block absent.
# intake:
#   title: Business details      # REQUIRED when present — the wizard step heading
#   hint: ""                     # optional guidance under the title
#   fields:                      # >=1 when present; same types as card fields (§5.2)
#     - { id: legal_name, label: Legal name, type: text, required: true }
#     - { id: country,    label: Country,    type: text }

# OPTIONAL mission know-how for the generated per-hub role skills (§5.1). Keys are a subset
# of implement|build_card|ground|progress|release_notes; values are short markdown written by
# a domain expert.
# guidance:
#   implement: |
#     Work only from authoritative source material. Missing inputs are blockers, not guesses.
#   ground: |
#     Name the exact source documents and verification steps needed for this mission.

scheduling: time               # time = estimateHours + burndown/efficiency active · none = checklist mission (§5.5)

# Workflow states (§5.3). Each MUST map to a stage: backlog|active|review|rework|closed.
# The set needs >=1 backlog status (hosts the unknown-status fallback) and >=1 closed status
# (the Accept target). Names are the business's words; stages are what the engine math reasons about.
statuses:
  - { name: To Do,       stage: backlog, progress: 0 }    # fallback status — unknown strings resolve here
  - { name: In Progress, stage: active,  progress: 50 }
  - { name: To Review,   stage: review,  progress: 90 }   # producer finished, checker pending (Accept/Revise act here)
  - { name: Revise,      stage: rework,  progress: 60 }
  - { name: Done,        stage: closed,  progress: 100 }  # Accept flips a review card to the first closed status

# Card types (§5.2) — REQUIRED, at least one. A card type = custom fields (BEYOND the immutable
# core, §3.1) + the markdown body_sections the template stamps. 'Progress log' is core — never declare it.
card_types:
  - id: {card_type}          # kebab-case, unique within the pack
    name: {card_type_name}   # display name
    fields:                    # custom frontmatter fields (may be []). Types: text|number|date|person|select|url|tags|file.
      - { id: example_field, label: Example field, type: text }   # id MUST NOT collide with a core field (§3.1)
    # ready:                    # OPTIONAL Definition of Ready — stamped as unchecked task items
    #   - Required source material is available
    body_sections:             # the "## " headings stamped into each card (may be [])
      - { id: objective, title: "🎯 Objective", required: true, hint: "What must be true when this card is done." }
    # done:                     # OPTIONAL Definition of Done — advisory board tick-count
    #   - The reviewer-facing result is verified
    # statuses:                # OPTIONAL — a per-card-type set here overrides the pack-level one above (§5.3)

# Section blueprint (§5.4) — instantiated ONCE at hub creation. [] = "sections discovered per
# project" (the legacy wizard behavior). Uncomment to ship a ready-made board:
sections: []
#   - name: first-section      # directory name under cards/
#     title: First section
#     aliases: []              # optional summary/CLI aliases
#     cards:                   # optional pre-authored stubs, stamped at hub creation
#       - { story: A story, task: A first task, type: {card_type} }
)pack";

}  // namespace tarnvel::packs
