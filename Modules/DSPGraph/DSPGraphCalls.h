#pragma once

/// Binds the calls of the namespace Quarn.Audio for scripts.
void BindDSPGraphCalls();
