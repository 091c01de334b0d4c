/** Where everybody can see what Tarvik is made of. */
export const PROJECT_PAGE = 'https://github.com/tarvik/tarvik';
