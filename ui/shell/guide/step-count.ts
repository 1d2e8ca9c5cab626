/** How many steps the guide for newcomers has. Phones have one more, for the search that an open list covers. */
export const stepCount = (extraSearchStep: boolean): number => (extraSearchStep ? 11 : 10);
