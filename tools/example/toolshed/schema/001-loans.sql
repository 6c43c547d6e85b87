CREATE TABLE IF NOT EXISTS loan (
  id       INTEGER PRIMARY KEY,
  tool     TEXT NOT NULL,
  member   TEXT NOT NULL,
  out      TEXT NOT NULL,  -- days, as 2025-03-05
  due      TEXT NOT NULL,
  returned TEXT,
  broken   TEXT NOT NULL DEFAULT ''  -- what is, in a volunteer's words
);
-- A tool can be out only once.
CREATE UNIQUE INDEX IF NOT EXISTS loan_out ON loan (tool) WHERE returned IS NULL;
