/**
 * Makes up people for new accounts, at random from a fixed list while any address in it is free,
 * then with numbers.
 */
export interface Person {
  readonly name: string;
  readonly email: string;
}

/** Somebody who has no account yet. */
export const newSamplePerson = (taken: ReadonlySet<string>): Person => {
  const free = names.map(personNamed).filter(({ email }) => !taken.has(email));
  // With nobody free the index is 0 and the result undefined, which leads to the loop.
  const chosen = free[Math.floor(Math.random() * free.length)];
  if (chosen) return chosen;
  for (let number = 2; ; number += 1) {
    const next = names.map((name) => personNamed(`${name} ${number}`)).find(({ email }) => !taken.has(email));
    if (next) return next;
  }
};

const personNamed = (name: string): Person => ({
  name,
  email: `${name.toLowerCase().replaceAll(" ", ".")}@example.com`,
});

const names =
  `Lin Yu, Mara Holm, Tomas Reed, Su Qing, Ines Duarte, Joon Park, Elif Aydin, Noah Birch, Chen Lan, Freya Lund,
  Omar Haddad, Bai Lu, Clara Weiss, Ravi Menon, Xu Heng, Ada Moreau, Kofi Mensah, Wen Jing, Leo Marsh, Yuki Mori,
  Nina Kovac, He Chuan, Sami Laine, Rosa Vidal`.split(/,\s+/);
