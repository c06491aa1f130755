/*
 * Runs model writers over a small house and judges them mostly by the saved text. The model is
 * opened anew before each test and its text kept as the original; a test then makes changes in
 * runs, whose results carry a journal, and undoing those journals has to bring back the same
 * bytes. Where several runs are undone, the newest goes first. Bare numbers are line numbers of
 * HOUSE: 30 and 35 are the walls, 41 the opening, 43 the door and 54 the property set that both
 * walls share.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { Refusal, refuse } from '../../base/refusal';
import { atomic, mergeJournals, undoJournal } from './journal';
import { op } from './operation';
import { guid, HOUSE, openIfc, savedText, type Opened } from './sample-model';
import { ModelWriter, scaleT } from './writer';

let model: Opened;
let original: string;
/**
 * Each call gives a new writer over the same open model, so a test can see whether one writer
 * notices what another has changed.
 */
const writer = () => new ModelWriter(null, model.api, model.mid);
const text = () => savedText(model);
const line = (id: number) => text().match(new RegExp(`^#${id}=.*$`, 'm'))?.[0];
const undo = ({ journal }: { journal: Parameters<typeof undoJournal>[2] }) => undoJournal(model.api, model.mid, journal);

beforeEach(async () => {
  model = await openIfc(HOUSE);
  original = text();
});

describe('runs', () => {
  test('a change touches only its own lines, and undoing it gives back the bytes', () => {
    const result = writer().run((w) => {
      const wall = w.touch(30);
      w.write({ ...wall, Name: w.L('New') });
      w.write({ ...wall, Name: w.L('Newer') });
    });
    // Comparing by position works because the change neither adds nor removes a line.
    const changed = text().split('\n').filter((each, i) => each !== original.split('\n')[i]);
    expect(changed).toEqual([`#30=IFCWALL('${guid('wallA')}',$,'Newer',$,$,#28,#27,'W1',.NOTDEFINED.);`]);
    expect([...result.journal.before.keys()]).toEqual([30]);
    undo(result);
    expect(text()).toBe(original);
  });

  test('a throw leaves nothing behind and reaches the caller unchanged', () => {
    const refused = new Refusal('model.err.x', { a: 1 });
    const run = () =>
      writer().run((w) => {
        // A made line, dropped lines and a rewritten one: the throw has to take back each kind of
        // change.
        w.material('Steel');
        w.dropProduct([30]);
        w.write({ ...w.touch(35), Name: null });
        throw refused;
      });
    expect(run).toThrow(refused);
    expect(text()).toBe(original);
  });

  test('writing outside a run is a mistake', () => {
    expect(() => writer().material('Steel')).toThrow('inside a run');
    expect(() => writer().write(writer().touch(30))).toThrow('inside a run');
    expect(text()).toBe(original);
  });

  test('a refused step inside a run is taken back alone', () => {
    const result = writer().run((w) => {
      w.upsertPset(30, 'Own', [['A', 'IFCLABEL', '1']]);
      for (const id of [30, 35]) {
        try {
          w.attempt(() => {
            w.upsertPset(id, 'Own', [['A', 'IFCLABEL', '2']]);
            w.dropProduct([43]);
            // Wall 30 passes, so its set goes from '1' to '2' and the door is dropped. Wall 35 is
            // refused after its set was written, and only that attempt is taken back: its set is
            // gone while the '2' on wall 30 stays.
            if (id === 35) refuse('model.err.x');
          });
        } catch (error) {
          // The refusal is caught inside the run, so the run goes on and ends with a journal of
          // what was kept.
          expect(error).toBeInstanceOf(Refusal);
        }
      }
    });
    const w = writer();
    expect([w.readPset(30, 'Own'), w.readPset(35, 'Own')]).toEqual([{ A: '2' }, null]);
    undo(result);
    expect(text()).toBe(original);
  });

  test.each([
    ['the outer run fails after the inner one', (outer: string) => outer === 'after'],
    ['the outer run fails before it could take the inner journal over', () => true],
  ])('nested runs are undone once when %s', (_name, folds) => {
    const rename = (name: string) => op((w) => w.write({ ...w.touch(30), Name: w.L(name) }));
    const change = () =>
      atomic(model.api, () => {
        // This change is complete before the outer run begins. It has to be undone all the same,
        // since atomic joins both into one change.
        rename('first')({ W: null, ...model });
        return writer().run((w) => {
          const made = w.make('IFCMATERIAL', w.L('M'), null, null);
          w.write({ ...w.touch(30), Name: w.L('outer') });
          const inner = op((v) => {
            v.write({ ...v.touch(30), Name: v.L('inner') });
            v.write({ ...v.touch(made), Name: v.L('changed') });
          })({ W: null, ...model });
          if (folds('after')) w.journal = mergeJournals(w.journal, inner.journal);
          w.write({ ...w.touch(30), Name: w.L('last') });
          refuse('model.err.x');
        });
      });
    expect(change).toThrow('model.err.x');
    expect(text()).toBe(original);
    // After the failure the api must carry no trace of the change that was under way.
    expect(model.api.wjTxn).toBeUndefined();
  });

  test('an inner run belongs to the outer journal, with or without being merged by hand', () => {
    const result = writer().run((w) => {
      w.write({ ...w.touch(35), Name: w.L('outer') });
      op((v) => {
        v.write({ ...v.touch(35), Name: v.L('inner') });
        v.dropProduct([43]);
      })({ W: null, ...model });
    });
    expect(line(35)).toContain("'inner'");
    undo(result);
    expect(text()).toBe(original);
  });

  test('earlier runs of a change that fails later are undone, the newest first', () => {
    expect(() =>
      atomic(model.api, () => {
        for (const name of ['1', '2']) writer().run((w) => w.write({ ...w.touch(30), Name: w.L(name) }));
        refuse('model.err.x');
      }),
    ).toThrow();
    expect(text()).toBe(original);
  });

  test('numbers of undone lines are never given again', () => {
    const make = () => writer().run((w) => ({ id: w.material('Steel') }));
    const first = make();
    undo(first);
    // The undo has deleted the first line, but its number stays used up, so an old reference to it
    // can't come to mean another line.
    expect(make().id).toBeGreaterThan(first.id);
  });

  test('an undo that fails half-way changes nothing', () => {
    const { journal } = writer().run((w) => {
      w.write({ ...w.touch(30), Name: w.L('x') });
      w.material('Steel');
    });
    const changed = text();
    journal.before.set(99, { expressID: 99, type: 12345 }); // a class that there is not
    expect(() => undo({ journal })).toThrow();
    expect(text()).toBe(changed);
  });

  test('undoing a creation takes it out of relations that others wrote', () => {
    const made = writer().run((w) => ({ id: w.copyLine(35, { GlobalId: w.guid() }) }));
    // This later run puts the copy into two relations, and its own journal is not undone. Taking
    // back only the creation must therefore clear the number out of lines that the first journal
    // knows nothing of.
    writer().run((w) => {
      w.append(46, 'RelatedElements', made.id);
      w.relate(made.id, 54);
    });
    undo(made);
    expect(line(46)).toContain('(#30,#35,#43),#12');
    expect(text()).not.toContain(`#${made.id}`);
  });
});

describe('operations', () => {
  test('a redo makes the same GlobalIds, a second application new ones', () => {
    // The function is called three times below. Called after an undo it is a redo and repeats its
    // GlobalIds; called while its earlier result still stands it is a second application and must
    // give new ones.
    const copy = op((w) => {
      const id = w.copyLine(35, { GlobalId: w.guid() });
      w.upsertPset(id, 'Own', [['A', 'IFCLABEL', 'x']]);
      // an operation made anew on every run
      const inner = op((v) => v.noteGuid(v.guid(), v.copyLine(30, { GlobalId: v.guid() })))({ W: null, ...model });
      return { id, guid: w.guidOf(id), inner: [...inner.made.keys()] };
    });
    const guids = () => [...text().matchAll(/'([\w$]{22})'/g)].map(([, each]) => each);
    const first = copy({ W: null, ...model });
    const after = guids();
    undo(first);
    const again = copy({ W: null, ...model });
    expect([again.guid, again.inner]).toEqual([first.guid, first.inner]);
    // Sorted, because the redone lines have new numbers and need not stand where the first ones
    // stood.
    expect(guids().sort()).toEqual(after.sort());
    const second = copy({ W: null, ...model });
    expect(second.guid).not.toBe(first.guid);
    // A set drops repetitions, so equal sizes mean that no GlobalId occurs twice in the file.
    expect(new Set(guids()).size).toBe(guids().length);
  });

  test('a closed model refuses to be written', () => {
    expect(() => op(() => {})({ W: null, api: model.api, mid: null })).toThrow('No model is open');
  });
});

describe('finding', () => {
  test('elements are found by GlobalId, also those just made, changed or removed', () => {
    const w = writer();
    // The last one asked for does exist, but it belongs to property set 54, which is not an
    // element, so the answer is null.
    expect([w.byGuid(guid('wallA')), w.byGuid(''), w.byGuid(null), w.byGuid(guid('none')), w.byGuid(guid('common'))]).toEqual([30, null, null, null, null]);
    w.run(() => {
      w.write({ ...w.touch(30), GlobalId: w.gid(guid('renamed')) });
      const proxy = w.make('IFCFURNITURE', w.gid(guid('chair')));
      // A line just made is found by productByGuid at once, but by byGuid only after noteGuid has
      // been told of it.
      expect([w.byGuid(guid('chair')), w.productByGuid(guid('chair'))]).toEqual([null, proxy]);
      w.noteGuid(w.gid(guid('chair')), proxy);
      expect(w.byGuid(guid('chair'))).toBe(proxy);
      w.dropProduct([proxy]);
      expect(w.productByGuid(guid('chair'))).toBeNull();
    });
    expect([w.byGuid(guid('wallA')), writer().byGuid(guid('renamed'))]).toEqual([null, 30]);
  });

  test('openings, storeys and sets follow what other writers change', () => {
    const w = writer();
    expect([...w.hostIndex().voids]).toEqual([[30, [41]]]);
    // The opening is not listed in relation 46, yet it answers with storey 12, the one of the wall
    // that it voids. Called without an id, storeyOf gives the whole map.
    expect([w.hostIndex().filledBy.get(43), w.storeyOf().get(35), w.storeyOf(41)]).toEqual([41, 12, 12]);
    // The first writer has already answered once, so the next look shows whether it would repeat
    // an outdated answer.
    writer().run((other) => other.dropProduct([43]));
    expect([w.hostIndex().filledBy.get(43), w.storeyOf().get(43)]).toEqual([undefined, undefined]);
  });

  test('what was found while lines were gone is found anew when they are back', () => {
    const removed = writer().run((w) => w.dropProduct([30]));
    // This look matters for the test: an empty result remembered from here would be wrong once the
    // undo brings wall 30 and its opening back.
    expect([...writer().hostIndex().voids]).toEqual([]);
    undo(removed);
    expect([...writer().hostIndex().voids]).toEqual([[30, [41]]]);
  });

  test('lines written past the writer are seen too', () => {
    const w = writer();
    expect(w.defs(35)).toEqual([{ def: 54, rel: 55 }]);
    // The line is deleted through the api itself, with no run and no journal, and the writer that
    // found it a moment ago must still notice.
    model.api.DeleteLine(model.mid, 55);
    expect(w.defs(35)).toEqual([]);
    model.api.WriteLine(model.mid, model.api.CreateIfcEntity(model.mid, model.api.GetTypeCodeFromName('IFCWALL'), w.gid(guid('late'))));
    expect(w.byGuid(guid('late'))).not.toBeNull();
  });
});

describe('shapes', () => {
  test('a dropped shape leaves what others use, and takes the styles that hang on it', () => {
    const result = writer().run((w) => w.setShape(30, [w.rep('body', 'Body', 'SweptSolid', [w.box(0, 0, 0, 1000, 200, 3000)])]));
    const gone = ['25', '26', '27', '39'];
    // The character behind the number keeps 25 from matching 250. As references are matched too,
    // neither the line nor a mention of it may be left.
    for (const id of gone) expect(text()).not.toMatch(new RegExp(`#${id}[=,)]`));
    // These outlive the dropped shape: 10 serves the placements, 24 is also the profile of wall B,
    // and the style 38 stays although its styled item goes.
    for (const id of ['10', '24', '38']) expect(text()).toContain(`#${id}=`);
    expect(line(35)).toContain('#34,#33');
    undo(result);
    expect(text()).toBe(original);
  });

  test('a line that is still referred to stays', () => {
    writer().run((w) => {
      // Solids 25 and 31 both use profile 24, and the project and the subcontext both use context
      // 2, so neither call may remove anything.
      w.dropTree(24);
      w.dropTree(2);
    });
    expect(text()).toBe(original);
  });

  test('a shape that two products show stays with the other one', () => {
    writer().run((w) => w.write({ ...w.touch(35), Representation: w.H(27) }));
    writer().run((w) => w.setShape(30, [w.rep('body', 'Body', 'SweptSolid', [w.box(0, 0, 0, 1, 1, 1)])]));
    expect(line(27)).toBeDefined();
    expect(line(25)).toBeDefined();
  });

  test('dropped items leave layers and shape aspects', async () => {
    model = await openIfc(`${HOUSE}
      #60=IFCPRESENTATIONLAYERASSIGNMENT('L',$,(#25,#31),$);
      #61=IFCPRESENTATIONLAYERASSIGNMENT('M',$,(#25),$);
      #62=IFCSHAPEREPRESENTATION(#3,'Body','SweptSolid',(#25));
      #63=IFCSHAPEASPECT((#62),$,$,.F.,#27);`);
    original = text();
    const result = writer().run((w) => w.setShape(30, []));
    // Layer 60 still has the solid of wall B and merely loses 25. Layer 61 had nothing else and
    // goes entirely, as do the aspect on the dropped shape and its representation.
    expect(line(60)).toContain('(#31)');
    for (const id of [61, 62, 63, 25]) expect(line(id)).toBeUndefined();
    undo(result);
    expect(text()).toBe(original);
  });

  test('a painted material stays on the new body', () => {
    const w = writer();
    w.run(() => w.styleItem(31, w.surfaceStyle('Oak (Orvane)', [0.6, 0.4, 0.2])));
    w.run(() => w.setShape(35, [w.rep('body', 'Body', 'SweptSolid', [w.box(0, 0, 0, 1, 1, 1), w.box(1, 0, 0, 2, 1, 1)])]));
    const style = w.paintStyleOf(35);
    expect(style).not.toBeNull();
    // The old body was one painted solid and the new one has two boxes; each of them must carry
    // the style exactly once.
    expect(w.bodyItemsOf(35).map((item) => w.styledOf(item).length)).toEqual([1, 1]);
    // Wall 30 has a style too, Grey on its solid 25, but that one does not count as paint.
    expect(w.paintStyleOf(30)).toBeNull();
  });

  test('removing an element takes its opening and its own lines, and nothing of its neighbour', () => {
    const result = writer().run((w) => w.dropProduct([30]));
    for (const id of [30, 41, 44, 45, 25, 39]) expect(line(id)).toBeUndefined();
    // The door stays contained in the storey though the opening it filled is gone; only wall 30
    // leaves the list.
    expect(line(46)).toContain('(#35,#43)');
    expect(line(55)).toContain('(#35),#54');
    // the door stands in the placement of the opening
    for (const id of [28, 40, 24, 54, 56]) expect(line(id)).toBeDefined();
    const second = writer().run((w) => w.dropProduct([35, 43]));
    // With the second wall and the door gone, the shared lines lose their last users: the profile,
    // the property set and the relations that would have empty lists.
    for (const id of [46, 55, 54, 50, 40, 28, 24, 57]) expect(line(id)).toBeUndefined();
    // The material stays even though the relation that assigned it is gone.
    expect(line(56)).toBeDefined();
    undo(second);
    undo(result);
    expect(text()).toBe(original);
  });
});

describe('property sets', () => {
  test('writing a shared set gives the element its own, with every kind of property', () => {
    const result = writer().run((w) => w.upsertPset(30, 'Pset_WallCommon', [['FireRating', 'IFCLABEL', 'F90'], ['New', 'IFCREAL', 1]]));
    const w = writer();
    expect(w.readPset(30, 'Pset_WallCommon')).toMatchObject({ FireRating: 'F90', New: 1, Width: 0.2 });
    expect(w.readPset(35, 'Pset_WallCommon')?.FireRating).toBe('F30');
    const copy = w.defNamed(30, 'Pset_WallCommon')?.def ?? 0;
    // The fourth property is the enumerated Status, which the caller did not mention. It must come
    // over into the wall's own set with the same values and in the same place.
    expect(w.file.params(w.read.refs(w.read.a(copy, 'HasProperties'))[3])).toEqual(w.file.params(53));
    expect(line(55)).toContain('(#35),#54');
    undo(result);
    expect(text()).toBe(original);
  });

  test('a property line that another set lists is copied alone', async () => {
    model = await openIfc(`${HOUSE}
      #60=IFCPROPERTYSET('${guid('door')}x',$,'Own',$,(#50,#52));
      #61=IFCRELDEFINESBYPROPERTIES('${guid('r')}',$,$,$,(#43),#60);`);
    const { journal } = writer().run((w) => w.upsertPset(43, 'Own', [['FireRating', 'IFCLABEL', 'F90']]));
    const w = writer();
    expect(w.defNamed(43, 'Own')?.def).toBe(60);
    expect([w.readPset(43, 'Own')?.FireRating, w.readPset(30, 'Pset_WallCommon')?.FireRating]).toEqual(['F90', 'F30']);
    expect(journal.created.length).toBe(2);
  });

  test('equal values write nothing, another type does, and no value passes', () => {
    const w = writer();
    // Every call is a run of its own, so its journal shows exactly what that one value caused to
    // be written.
    const upsert = (...row: [string, string, string | number | null]) => w.run(() => void w.upsertPset(30, 'Pset_WallCommon', [row])).journal;
    expect(upsert('FireRating', 'IFCLABEL', 'F30').before.size).toBe(0);
    expect(upsert('Width', 'IFCLENGTHMEASURE', 0.2).created).toEqual([]);
    expect(upsert('Other', 'IFCLABEL', null).created).toEqual([]);
    // The text is the same as before, but IFCTEXT instead of IFCLABEL counts as a change. The
    // empty text below is written as a value, unlike the null above.
    upsert('FireRating', 'IFCTEXT', 'F30');
    expect(text()).toContain("IFCPROPERTYSINGLEVALUE('FireRating',$,IFCTEXT('F30'),$)");
    upsert('FireRating', 'IFCTEXT', '');
    expect(w.readPset(30, 'Pset_WallCommon')?.FireRating).toBe('');
  });

  test('two upserts in one run make one set, and types list theirs', () => {
    const w = writer();
    w.run(() => {
      const type = w.makeNamed('IFCWALLTYPE', { GlobalId: w.guid(), PredefinedType: w.E('NOTDEFINED') });
      for (const id of [35, type]) {
        const first = w.upsertPset(id, 'Own', [['A', 'IFCLABEL', '1']]);
        expect(w.upsertPset(id, 'Own', [['A', 'IFCLABEL', '2'], ['B', 'IFCBOOLEAN', true]])).toBe(first);
        expect(w.readPset(id, 'Own')).toEqual({ A: '2', B: true });
      }
      expect(w.typePsets(type).Own.props.A.value).toBe('2');
    });
    // One set from HOUSE and one each for the wall and the type. There are only two relations,
    // because the type lists its set itself and needs none.
    expect(text().match(/IFCPROPERTYSET\(/g)).toHaveLength(3);
    expect(text().match(/IFCRELDEFINESBYPROPERTIES\(/g)).toHaveLength(2);
  });

  test('quantities are written in the units of the file', () => {
    const w = writer();
    // Values come in millimetres and their powers, while the file is in metres: 4000 becomes 4.,
    // 6e6 becomes 6. and 2.4e9 becomes 2.4. A count is not converted.
    const rows = (area: number) => [['Length', 'length', 4000], ['Area', 'area', area], ['Volume', 'volume', 2.4e9], ['Count', 'count', 3]] as const;
    w.run(() => void w.upsertQto(30, 'Q', rows(12e6)));
    expect(w.run(() => void w.upsertQto(30, 'Q', rows(12e6))).journal.before.size).toBe(0);
    w.run(() => void w.upsertQto(30, 'Q', rows(6e6)));
    for (const part of ["LENGTH('Length',$,$,4.,", "AREA('Area',$,$,6.,", "VOLUME('Volume',$,$,2.4,", "COUNT('Count',$,$,3"]) expect(text()).toContain(part);
    // The second area has replaced the first instead of being added next to it.
    expect(text().match(/IFCQUANTITYAREA/g)).toHaveLength(1);
  });
});

describe('made once', () => {
  test('styles and materials are found by name, and made again after an undo', () => {
    const w = writer();
    const result = w.run(() => {
      expect([w.surfaceStyle('Grey', [0, 0, 0]), w.material('Brick')]).toEqual([38, 56]);
      const made = [w.surfaceStyle('Red', [1, 0, 0], 0.5), w.material('Stahl für Träger')];
      expect([w.surfaceStyle('Red', [1, 0, 0]), w.material('Stahl für Träger')]).toEqual(made);
      return { made };
    });
    undo(result);
    // The same writer has handed out this style before, so it must not answer with the number of a
    // line that the undo removed.
    w.run(() => expect(result.made).not.toContain(w.surfaceStyle('Red', [1, 0, 0])));
  });

  test('IFC2X3 takes styles without transparency through an assignment', async () => {
    // HOUSE is written for IFC4. In IFC2X3 the material has only a name and the shading only a
    // colour, so the surplus attributes are cut before opening.
    model = await openIfc(HOUSE.replace("IFCMATERIAL('Brick',$,$)", "IFCMATERIAL('Brick')").replace('(#36,$)', '(#36)'), 'IFC2X3');
    writer().run((w) => void w.styleItem(31, w.surfaceStyle('Red', [1, 0, 0], 0.5)));
    expect(text()).toMatch(/IFCSURFACESTYLESHADING\(#\d+\);/);
    expect(text()).toMatch(/IFCSTYLEDITEM\(#31,\(#\d+\),\$\);/);
    expect(text()).toContain('IFCPRESENTATIONSTYLEASSIGNMENT');
  });
});

test('placements and geometry take millimetres', () => {
  const w = writer();
  w.run(() => {
    const placement = w.placeAt(28, 1000, 500, 250, 90);
    const matrix = w.relMatrix(28, placement);
    expect(matrix.slice(12, 15).map(Math.round)).toEqual([1000, 500, 250]);
    // Element 1 is the y part of the turned x axis, which is sin 90° = 1. Elements 12 to 14 hold
    // the shift.
    expect(matrix[1]).toBeCloseTo(1);
    w.movePlacement(placement, 0, 0, 3000);
    // The height is set and not added: the placement stood at 250 and is now at 3000, not at 3250.
    expect(w.relWorldZ(placement)).toBeCloseTo(3000);
    w.polyline2([[0, 0], [1500, 0]], true);
  });
  expect(text()).toContain('IFCCARTESIANPOINT((1.5,0.))');
  // Only the shift is scaled, 1, 2, 3 to 1000, 2000, 3000; the axes keep their length.
  expect(scaleT([1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 1, 2, 3, 1], 1000)).toEqual([1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 1000, 2000, 3000, 1]);
});
