/// Where the project and its elements keep what views draw in ways of their own. A model with none of these sets is
/// drawn without the code for them.

export const VIEWSTRUCT_PSET = 'Orvane_ViewStructure';
export const PHASE_PSET = 'Orvane_Phase';
