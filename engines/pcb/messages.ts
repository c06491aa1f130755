/// What this engine says, in English. Keys begin with "vadizavir.m.".

import { wording, type Text } from './shared/wording';

/**
 * Each key maps to a single text or to a pair `one` and `other` for a count. A `one` text spells
 * its count out in words, so `{n}` stands just in `other`. Names in braces are what a caller has
 * to supply, so renaming one here means changing each place that reports that message. Units are
 * part of the text: `{found}` and `{req}` are bare numbers in mm, ps or times, as the sentence
 * says. With {a} R1, {found} 0.15 and {req} 0.2, the `drc.width` text reads “R1 is 0.15 mm wide,
 * less than 0.2 mm.” The type has plain string keys, so the compiler does not notice a misspelt
 * one.
 */
export const MESSAGES: Readonly<Record<string, Text>> = {
  'vadizavir.m.board.duplicate_reference': 'The board already has a part {ref}.',
  'vadizavir.m.board.no_board_file': 'This is not a board file.',
  'vadizavir.m.board.newer_version': 'The board file is from a newer version. What this version does not know is left out.',
  'vadizavir.m.board.entries_dropped': { one: 'One entry under “{key}” does not fit and was left out.', other: '{n} entries under “{key}” do not fit and were left out.' },

  'vadizavir.m.build.footprint': '{ref} was left out: there is no footprint “{name}”.',
  'vadizavir.m.build.pad': '{ref} has no pad {pad}: its footprint is {name}.',
  'vadizavir.m.place.overlap': { one: 'Two parts overlap.', other: '{n} pairs of parts overlap.' },
  'vadizavir.m.place.outside': { one: 'One part does not fit on the board.', other: '{n} parts do not fit on the board.' },
  'vadizavir.m.route.open': 'No way was found for all of net {net}.',

  'vadizavir.m.drc.clearance': '{a} and {b} are {found} mm apart, less than {req} mm.',
  'vadizavir.m.drc.holes': 'The holes of {a} and {b} are {found} mm apart, less than {req} mm.',
  'vadizavir.m.drc.hole-copper': 'Hole {a} is {found} mm from {b}, less than {req} mm.',
  'vadizavir.m.drc.edge': '{a} is {found} mm from the board’s edge, less than {req} mm.',
  'vadizavir.m.drc.width': '{a} is {found} mm wide, less than {req} mm.',
  'vadizavir.m.drc.annular': '{a} has a copper ring of {found} mm, less than {req} mm.',
  'vadizavir.m.drc.keepout': '{a} stands in keep-out {b}.',
  'vadizavir.m.drc.courtyard': '{a} and {b} need the same place.',
  'vadizavir.m.drc.open': 'Net {net} is in {islands} pieces.',

  'vadizavir.m.fab.minClearance': '{a} and {b} are {found} mm apart; the maker needs {req} mm.',
  'vadizavir.m.fab.minTrack': '{a} is {found} mm wide; the maker needs {req} mm.',
  'vadizavir.m.fab.minDrill': 'The hole of {a} is {found} mm; the maker’s smallest is {req} mm.',
  'vadizavir.m.fab.minAnnular': '{a} has a copper ring of {found} mm; the maker needs {req} mm.',
  'vadizavir.m.fab.holeToHole': 'The holes of {a} and {b} are {found} mm apart; the maker needs {req} mm.',
  'vadizavir.m.fab.holeToCopper': 'Hole {a} is {found} mm from {b}; the maker needs {req} mm.',
  'vadizavir.m.fab.edgeClearance': '{a} is {found} mm from the board’s edge; the maker needs {req} mm.',
  'vadizavir.m.fab.minMaskWeb': 'The solder mask between {a} and {b} is {found} mm wide; the maker needs {req} mm.',
  'vadizavir.m.fab.minCopperGap': 'A gap of {found} mm between {a} and {b} may not stay open; the maker needs {req} mm.',
  'vadizavir.m.fab.maxAspect': 'The hole of {a} is {found} times as deep as wide; the maker allows {req}.',
  'vadizavir.m.probe.missing': 'No probe reaches net {net}.',

  'vadizavir.m.length.open': 'Group {name}: net {net} is not routed.',
  'vadizavir.m.length.ref': 'Group {name}: there is no net {net} that the others could follow.',
  'vadizavir.m.length.limit': 'Group {name}: the limit “{key}” is no number, so nothing was held against it.',
  'vadizavir.m.length.match': 'Group {name}: net {net} is off by {found} mm; {req} mm are allowed.',
  'vadizavir.m.length.match-delay': 'Group {name}: net {net} is off by {found} ps; {req} ps are allowed.',
  'vadizavir.m.length.pair': 'Group {name}: the pair {net} differs by {found} mm; {req} mm are allowed.',
  'vadizavir.m.length.pair-delay': 'Group {name}: the pair {net} differs by {found} ps; {req} ps are allowed.',
  'vadizavir.m.length.short': 'Group {name}: net {net} is {found} mm long, less than {req} mm.',
  'vadizavir.m.length.long': 'Group {name}: net {net} is {found} mm long, more than {req} mm.',

  'vadizavir.m.collab.a_proposal_comes_from_the': 'A proposal comes from the electrical or the mechanical side.',
  'vadizavir.m.collab.a_proposal_needs_at_least': 'A proposal needs at least one change.',
  'vadizavir.m.collab.a_change_does_not_fit': 'Change {n} does not fit the board as it is now.',
  'vadizavir.m.collab.no_open_proposal': 'There is no open proposal {id}.',
  'vadizavir.m.collab.the_other_side_decides': 'The other side decides on a proposal.',
  'vadizavir.m.idx.a_curve_of_kind_is': 'A curve of the kind {name} is not read.',
  'vadizavir.m.idf.a_section_end_does_not': 'A section’s end does not belong to the open section: {line}',
  'vadizavir.m.idf.section_is_not_closed': 'Section {name} is not closed.',
  'vadizavir.m.idf.component_has_no_outline_skipped': 'Component {h} has no outline and was left out.',
  'vadizavir.m.odb.missing': 'The job lacks the layer {name}.',
  'vadizavir.m.odb.differs': 'Layer {name} does not match the board. Differences: {found}.',
  'vadizavir.m.gds.a_record_is_cut_off': 'The stream ends within a record.',
  'vadizavir.m.gds.paths_are_not_read': { one: 'One path was left out.', other: '{n} paths were left out.' },

  'vadizavir.m.enclosure.read': 'The enclosure’s “{key}” can’t be read, so it was not checked.',
  'vadizavir.m.enclosure.board': 'The board does not fit between the walls.',
  'vadizavir.m.enclosure.lid': '{ref} is {found} mm from the lid, less than {req} mm.',
  'vadizavir.m.enclosure.floor': '{ref} is {found} mm from the floor, less than {req} mm.',
  'vadizavir.m.enclosure.wall': '{ref} is {found} mm from a wall, less than {req} mm.',
  'vadizavir.m.enclosure.boss': '{ref} is {found} mm from a boss, less than {req} mm.',

  'vadizavir.m.gerber.a_hole_before_any_tool': 'A hole comes before any tool was chosen, so it has no diameter.',
  'vadizavir.m.gerber.the_drill_file_is_not': 'The drill file does not say that it is metric.',
  'vadizavir.m.compare.missing': 'There is no file for {file}.',
  'vadizavir.m.compare.unread': '{file} holds what this reader does not know: {found}',
  'vadizavir.m.panel.loose': { one: 'One board of the panel has no tab that holds it.', other: '{n} boards of the panel have no tab that holds them.' },
  'vadizavir.m.compare.cut': 'Only the first {n} of a kind are listed.',
};

/**
 * Both functions come out of one call and belong together; a second call of `wording` elsewhere
 * would give another pair. The call runs once, when the module loads, and has to stand below the
 * table, since a `const` can’t be read before its own line has run. Being taken out of the
 * returned object, both are called without it, so neither may depend on `this`. The keys are plain
 * strings by the type of `MESSAGES`, so a new message needs an entry there and no change here.
 */
export const { msg, setTranslator } = wording(MESSAGES);
