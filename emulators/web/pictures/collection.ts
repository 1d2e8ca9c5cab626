import { createHash } from "node:crypto";
import { wikimediaThumbHost, wikimediaUploadHost } from "#engine/shared/build-settings.ts";

/** A file of the emulated collection. */
export interface PictureFile {
  readonly id: number;
  /** With underscores, as in addresses. */
  readonly name: string;
  /** What the catalogue calls it. */
  readonly title: string;
  readonly description: string;
  readonly width: number;
  readonly height: number;
  readonly bytes: number;
  /** As the collection has them: markup, and the licence's short name. */
  readonly artist: string;
  readonly licence: string;
  /** As the catalogue has it. */
  readonly openLicence: readonly [licence: string, version: string];
  readonly isMature?: boolean;
  /** Its name since the catalogue has last looked. */
  readonly renamedTo?: string;
}

const photo = { width: 4_000, height: 2_667, bytes: 6_100_000, openLicence: ["by-sa", "4.0"] } as const;
const person = (name: string): string =>
  `<a href="//commons.wikimedia.org/wiki/User:Sample" title="Sample">${name}</a>`;

/** Kingfishers, since somebody asked what they look like; each has what makes some real file awkward. */
export const pictureFiles: readonly PictureFile[] = [
  {
    ...photo,
    id: 101,
    name: "Kingfisher_at_the_ferry_(sample).jpg",
    title: "File:Kingfisher at the ferry (sample).jpg",
    description: "A kingfisher waits for fish",
    artist: person("Ann &amp; Tom O&#039;Hara"),
    licence: "CC BY-SA 4.0",
  },
  {
    ...photo,
    id: 102,
    name: "Kingfisher_in_Lower_Saxony.jpg",
    title: "Kingfisher",
    description: "",
    artist: person("Eva"),
    licence: "CC BY-SA 3.0 de",
    openLicence: ["by-sa", "3.0"],
  },
  {
    ...photo,
    id: 103,
    name: "翠鸟_Alcedo_atthis.jpg",
    title: "翠鸟",
    description: "A kingfisher, 800 pixels wide",
    width: 800,
    height: 600,
    bytes: 90_000,
    artist: "",
    licence: "CC0",
    openLicence: ["cc0", "1.0"],
  },
  {
    ...photo,
    id: 104,
    name: "Parts_of_a_kingfisher.svg",
    title: "Parts of a kingfisher",
    description: "",
    width: 512,
    height: 512,
    bytes: 40_000,
    artist: person("Ben"),
    licence: "CC BY 4.0",
    openLicence: ["by", "4.0"],
  },
  {
    ...photo,
    id: 105,
    name: "Kingfisher_diving.gif",
    title: "Kingfisher diving",
    description: "",
    width: 480,
    height: 320,
    bytes: 900_000,
    artist: "",
    licence: "Public domain",
    openLicence: ["pdm", "1.0"],
  },
  {
    ...photo,
    id: 106,
    name: "Kingfisher_old_name.jpg",
    title: "Kingfisher old name",
    description: "",
    artist: person("Eva"),
    licence: "CC BY-SA 4.0",
    renamedTo: "Something_else.jpg",
  },
  {
    ...photo,
    id: 107,
    name: "Kingfisher_for_adults.jpg",
    title: "Kingfisher for adults",
    description: "",
    artist: person("Eva"),
    licence: "CC BY-SA 4.0",
    isMature: true,
  },
];

export const extensionOf = ({ name }: PictureFile): string => name.replace(/^.*\./, "");

/** The file's place below a host, as the collection works it out from the name. */
const pathOf = (name: string): string => {
  const digest = createHash("md5").update(name).digest("hex");
  return `${digest.slice(0, 1)}/${digest.slice(0, 2)}/${encodeURIComponent(name)}`;
};

export const originalAddress = ({ name, renamedTo = name }: PictureFile): string =>
  `https://${wikimediaUploadHost}/wikipedia/commons/${pathOf(renamedTo)}`;

/** Of a drawing, the scaled form is a picture. */
export const scaledAddress = (file: PictureFile, width: number): string => {
  const name = encodeURIComponent(file.renamedTo ?? file.name) + (extensionOf(file) === "svg" ? ".png" : "");
  return `https://${wikimediaThumbHost}/wikipedia/commons/thumb/${pathOf(file.renamedTo ?? file.name)}/${width}px-${name}`;
};
