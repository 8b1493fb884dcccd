#pragma once

/// A head-mounted display that isn't there, for tests and for those who have none: two eyes, a head and two hands,
/// which never move. Games that were built for "MockHMD" show it with "-vrmode MockHMD".
///
/// Returns its name.
const char* RegisterMockHMD();
