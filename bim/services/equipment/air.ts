/// Equipment that moves, treats and lets out air.

import { box, circle, cyl, ductPort, back, line, pipeOd, pipePort, rect, stubs, UP, X, Y } from './built';
import { addKinds, fits, num, str, type IfcNames, type Kind } from './kinds';

/**
 * Describes fans, air handlers, fan coils, terminal boxes and air terminals as kinds that are
 * built from a few sizes in mm. A build reads its values, in most kinds checks them with fits, and
 * returns solids, a plan outline and ports in the piece's own frame. Ducts meet a piece at the
 * outer end of a short collar or neck, so port positions and solids have to be changed together.
 * The kinds share no state and are registered when the module loads.
 */
const TERMINAL = (word: string): IfcNames => ['IFCAIRTERMINAL', 'IFCAIRTERMINALTYPE', word, 'IFCFLOWTERMINAL', 'IFCAIRTERMINALTYPE', word];

const fan: Kind = {
  fields: [['diameter', 'len', 250], ['length', 'len', 400], ['system', 'sys:duct', 'exhaust']],
  cls: ['IFCFAN', 'IFCFANTYPE', 'TUBEAXIAL', 'IFCFLOWMOVINGDEVICE', 'IFCFANTYPE', 'TUBEAXIAL'],
  build(values) {
    const [D, L, system] = [num(values, 'diameter'), num(values, 'length'), str(values, 'system')];
    // The casing is wider than the duct: 250 mm gives a radius of 155 against 125 for the duct
    // ends. R is also the height of the axis, so the casing just touches z = 0.
    const R = 0.62 * D;
    return {
      w: L, d: 2 * R, h: 2 * R,
      solids: [
        cyl([-L / 2, 0, R], [L / 2, 0, R], R),
        cyl([-L / 2 - 50, 0, R], [-L / 2, 0, R], D / 2),
        cyl([L / 2, 0, R], [L / 2 + 50, 0, R], D / 2),
        box(-L / 6, 0.6 * R, 0.7 * R, L / 6, 1.15 * R, 1.3 * R),
      ],
      plan: [rect(-L / 2 - 50, -R, L / 2 + 50, R)],
      ports: [ductPort('in', system, 'in', [-L / 2 - 50, 0, R], back(X), D), ductPort('out', system, 'out', [L / 2 + 50, 0, R], X, D)],
    };
  },
};

/// Outside air enters at one end and goes out at the other as supply air; return air comes in from above.
const ahu: Kind = {
  fields: [['length', 'len', 2400], ['width', 'len', 1000], ['height', 'len', 1200], ['ductW', 'len', 600], ['ductH', 'len', 400], ['size', 'nps', '1-1/4']],
  cls: ['IFCUNITARYEQUIPMENT', 'IFCUNITARYEQUIPMENTTYPE', 'AIRHANDLER', 'IFCENERGYCONVERSIONDEVICE', 'IFCUNITARYEQUIPMENTTYPE', 'AIRHANDLER'],
  build(values) {
    const [L, W, H, w, h, size] = [num(values, 'length'), num(values, 'width'), num(values, 'height'), num(values, 'ductW'), num(values, 'ductH'), str(values, 'size')];
    const od = pipeOd(size);
    // The end ducts keep 50 mm of casing on all four sides. The last term keeps the return pipes,
    // whose tops are at 150 + 3.5 * od, below the top of the casing; a pipe of 1-1/4, about 42 mm
    // across, asks for a height of 369 mm.
    fits(w + 100 <= W && h + 100 <= H && w + h + 200 <= L && 4 * od + 200 <= H);
    const z = H / 2;
    // Water pipes leave on the -y side, heating at the middle and cooling a sixth of the length
    // further on. A return lies three diameters above its flow, which leaves two diameters clear
    // between them.
    const ports = [
      ductPort('supply', 'supply', 'out', [L / 2 + 50, 0, z], X, w, h),
      ductPort('return', 'return', 'in', [L / 4, 0, H + 50], UP, w, h),
      ductPort('outside', 'outside', 'in', [-L / 2 - 50, 0, z], back(X), w, h),
      ductPort('exhaust', 'exhaust', 'out', [-L / 4, 0, H + 50], UP, w, h),
      pipePort('heating-flow', 'hhw', 'in', size, [0, -W / 2 - 75, 150], back(Y)),
      pipePort('heating-return', 'hhw', 'out', size, [0, -W / 2 - 75, 150 + 3 * od], back(Y)),
      pipePort('cooling-flow', 'chw', 'in', size, [L / 6, -W / 2 - 75, 150], back(Y)),
      pipePort('cooling-return', 'chw', 'out', size, [L / 6, -W / 2 - 75, 150 + 3 * od], back(Y)),
    ];
    // Joins the top of the casing to a port at H + 50. On the roof the duct's width runs along x
    // and its height across the unit.
    const collar = (x: number) => box(x - w / 2, -h / 2, H, x + w / 2, h / 2, H + 50);
    return {
      w: L + 100, d: W, h: H + 50,
      solids: [box(-L / 2, -W / 2, 0, L / 2, W / 2, H), box(L / 2, -w / 2, z - h / 2, L / 2 + 50, w / 2, z + h / 2), box(-L / 2 - 50, -w / 2, z - h / 2, -L / 2, w / 2, z + h / 2), collar(L / 4), collar(-L / 4), ...stubs(ports)],
      plan: [rect(-L / 2, -W / 2, L / 2, W / 2), line([-L / 2, -W / 2], [L / 2, W / 2]), line([-L / 2, W / 2], [L / 2, -W / 2])],
      ports,
    };
  },
};

const fancoil: Kind = {
  fields: [['length', 'len', 900], ['width', 'len', 600], ['height', 'len', 250], ['ductW', 'len', 600], ['ductH', 'len', 150], ['size', 'nps', '3/4'], ['drain', 'nps', '3/4']],
  cls: ['IFCUNITARYEQUIPMENT', 'IFCUNITARYEQUIPMENTTYPE', 'NOTDEFINED', 'IFCENERGYCONVERSIONDEVICE', 'IFCUNITARYEQUIPMENTTYPE', 'NOTDEFINED'],
  build(values) {
    const [L, W, H, w, h, size] = [num(values, 'length'), num(values, 'width'), num(values, 'height'), num(values, 'ductW'), num(values, 'ductH'), str(values, 'size')];
    const od = pipeOd(size);
    // The last term is the top of the return pipe: its centre at 60 + 2.5 * od plus half a
    // diameter. A 3/4 pipe, about 27 mm across, needs 140 mm of height.
    fits(w <= W && h + 40 <= H && 3 * od + 60 <= H);
    // The air and water returns need different names, since port names are unique within a piece
    // and a connection is found by them.
    const ports = [
      ductPort('supply', 'supply', 'out', [L / 2 + 50, 0, H / 2], X, w, h),
      ductPort('return', 'return', 'in', [-L / 2 - 50, 0, H / 2], back(X), w, h),
      pipePort('flow', 'chw', 'in', size, [L / 4, -W / 2 - 75, 40 + od / 2], back(Y)),
      pipePort('return-pipe', 'chw', 'out', size, [L / 4, -W / 2 - 75, 60 + 2.5 * od], back(Y)),
      pipePort('drain', 'cond', 'out', str(values, 'drain'), [-L / 4, -W / 2 - 75, 40], back(Y)),
    ];
    // x0 is the end with the lower x, so the collar at the return side starts 50 mm outside the
    // casing, right at its port.
    const collar = (x0: number) => box(x0, -w / 2, H / 2 - h / 2, x0 + 50, w / 2, H / 2 + h / 2);
    return { w: L + 100, d: W, h: H, solids: [box(-L / 2, -W / 2, 0, L / 2, W / 2, H), collar(L / 2), collar(-L / 2 - 50), ...stubs(ports)], plan: [rect(-L / 2, -W / 2, L / 2, W / 2)], ports, hangs: true };
  },
};

const terminalBox: Kind = {
  fields: [['length', 'len', 600], ['width', 'len', 400], ['height', 'len', 300], ['inlet', 'len', 200], ['outW', 'len', 300], ['outH', 'len', 200]],
  cls: ['IFCAIRTERMINALBOX', 'IFCAIRTERMINALBOXTYPE', 'VARIABLEFLOWPRESSUREDEPENDANT', 'IFCFLOWCONTROLLER', 'IFCAIRTERMINALBOXTYPE', 'VARIABLEFLOWPRESSUREDEPENDANT'],
  build(values) {
    const [L, W, H, inlet, w, h] = ['length', 'width', 'height', 'inlet', 'outW', 'outH'].map((key) => num(values, key));
    // The round inlet keeps at least 25 mm of casing all round, while the outlet may be as large
    // as the end it sits on.
    fits(inlet + 50 <= Math.min(W, H) && w <= W && h <= H);
    const z = H / 2;
    // The width adds the 200 mm inlet neck and the 50 mm outlet collar to the casing. Both ports
    // belong to the supply system, as the air passes through the box.
    return {
      w: L + 250, d: W, h: H,
      solids: [box(-L / 2, -W / 2, 0, L / 2, W / 2, H), cyl([-L / 2 - 200, 0, z], [-L / 2, 0, z], inlet / 2), box(L / 2, -w / 2, z - h / 2, L / 2 + 50, w / 2, z + h / 2)],
      plan: [rect(-L / 2 - 200, -W / 2, L / 2 + 50, W / 2)],
      ports: [ductPort('inlet', 'supply', 'in', [-L / 2 - 200, 0, z], back(X), inlet), ductPort('outlet', 'supply', 'out', [L / 2 + 50, 0, z], X, w, h)],
      hangs: true,
    };
  },
};

/**
 * Serves as the height of the air terminals below, the top of their necks and the z of their
 * ports. If one of these used another number, the duct would no longer meet the neck.
 */
const NECK = 175; // mm from a diffuser's face up to its duct

const diffuser: Kind = {
  fields: [['face', 'len', 600], ['neck', 'len', 200], ['system', 'sys:duct', 'supply']],
  cls: TERMINAL('DIFFUSER'),
  build(values) {
    const [F, N] = [num(values, 'face'), num(values, 'neck')];
    // Leaves at least 25 mm of face on each side of the neck.
    fits(N + 50 <= F);
    // From the face up come a 25 mm plate, a smaller body to 60 mm and the neck to the port. The
    // 0.35 is a half side, so a 600 mm face has a body of 420 mm.
    return {
      w: F, d: F, h: NECK,
      solids: [box(-F / 2, -F / 2, 0, F / 2, F / 2, 25), box(-0.35 * F, -0.35 * F, 25, 0.35 * F, 0.35 * F, 60), cyl([0, 0, 60], [0, 0, NECK], N / 2)],
      plan: [rect(-F / 2, -F / 2, F / 2, F / 2), rect(-0.35 * F, -0.35 * F, 0.35 * F, 0.35 * F)],
      ports: [ductPort('neck', str(values, 'system'), 'in', [0, 0, NECK], UP, N)],
      hangs: true,
    };
  },
};

const roundDiffuser: Kind = {
  fields: [['diameter', 'len', 300], ['neck', 'len', 160], ['system', 'sys:duct', 'supply']],
  cls: TERMINAL('DIFFUSER'),
  build(values) {
    const [D, N] = [num(values, 'diameter'), num(values, 'neck')];
    fits(N + 50 <= D);
    // Stacked like the square diffuser, but 0.35 * D is a radius here: a 300 mm face has a body
    // 210 mm across.
    return {
      w: D, d: D, h: NECK,
      solids: [cyl([0, 0, 0], [0, 0, 25], D / 2), cyl([0, 0, 25], [0, 0, 60], 0.35 * D), cyl([0, 0, 60], [0, 0, NECK], N / 2)],
      plan: [circle(0, 0, D / 2), circle(0, 0, 0.35 * D)],
      ports: [ductPort('neck', str(values, 'system'), 'in', [0, 0, NECK], UP, N)],
      hangs: true,
    };
  },
};

const grille: Kind = {
  fields: [['faceW', 'len', 500], ['faceH', 'len', 250], ['neckW', 'len', 400], ['neckH', 'len', 150], ['system', 'sys:duct', 'return']],
  cls: TERMINAL('GRILLE'),
  build(values) {
    // The names are taken by position, so the order of the keys must match that of the constants.
    const [W, H, w, h] = ['faceW', 'faceH', 'neckW', 'neckH'].map((key) => num(values, key));
    fits(w + 50 <= W && h + 50 <= H);
    const system = str(values, 'system');
    // The grille lies flat with its face at z = 0, so the face height becomes the depth d and the
    // real height is that of the neck.
    return {
      w: W, d: H, h: NECK,
      solids: [box(-W / 2, -H / 2, 0, W / 2, H / 2, 25), box(-w / 2, -h / 2, 25, w / 2, h / 2, NECK)],
      plan: [rect(-W / 2, -H / 2, W / 2, H / 2), rect(-w / 2, -h / 2, w / 2, h / 2)],
      // what takes air out of a room passes it on into its duct
      ports: [ductPort('neck', system, system === 'supply' ? 'in' : 'out', [0, 0, NECK], UP, w, h)],
      hangs: true,
    };
  },
};

addKinds({ fan, ahu, fancoil, 'terminal-box': terminalBox, diffuser, 'diffuser-round': roundDiffuser, grille });
