#pragma once

/// What scripts of the namespace Quarn.Audio call.
void BindDSPGraphCalls();
