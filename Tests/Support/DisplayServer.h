#pragma once

/// Gives this process, and those that it starts, a display that nobody sees: 1280 by 1024, without a window manager. It
/// lives as long as the process, for all tests in it. Returns false on a machine that has none to give:
///
///     if (!StartDisplayServer())
///         GTEST_SKIP() << "no Xvfb";
bool StartDisplayServer();
