#pragma once

// What scripts call, a function for each kind of class. The module binds them.

void BindAnalytics();
void BindCustomEventData();
void BindAnalyticsSessionInfo();
void BindContinuousEvents();
void BindRemoteSettings();
