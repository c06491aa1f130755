/// Ways for pipes and ducts through a building: along the axes, round what stands in the way, with few bends.

export { routeAll, routeNetwork, type Box3, type RouteAsk, type RouteEnd, type RouteLine, type Routed } from './network';
export { tidy, type Point3 } from './search';
