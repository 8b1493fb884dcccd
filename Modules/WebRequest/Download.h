#pragma once

#include "Runtime/Core/String.h"

class IWWWStream;

/// Begins to load what lies at an address, and returns the stream with a reference for the caller. Returns null, with
/// an error in the log, when it can't even begin. Any thread.
IWWWStream* StartDownload(const core::string& address);
