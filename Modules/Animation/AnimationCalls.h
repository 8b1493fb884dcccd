#pragma once

/// All internal calls of the module.
void RegisterAnimationCalls();

// Its parts.
void BindAnimationClipCalls();
void BindLegacyAnimationCalls();
