'use strict';

// Small PDF documents for tests.

// One with these objects, numbered from 1; the first is the catalog.
const makePdf = (objects) => {
  let text = '%PDF-1.6\n', xref = '0000000000 65535 f \n';
  objects.forEach((body, i) => {
    xref += `${String(text.length).padStart(10, '0')} 00000 n \n`;
    text += `${i + 1} 0 obj\n${body}\nendobj\n`;
  });
  const size = objects.length + 1;
  return Buffer.from(`${text}xref\n0 ${size}\n${xref}trailer\n<</Size ${size}/Root 1 0 R>>\nstartxref\n${text.length}\n%%EOF\n`, 'latin1');
};
const page = '<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 200]>>';
const pages = '<</Type/Pages/Count 1/Kids[3 0 R]>>';
const tea = makePdf(['<</Type/Catalog/Pages 2 0 R>>', pages, page]);

module.exports = { makePdf, page, pages, tea };
