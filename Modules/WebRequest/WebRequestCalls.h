#pragma once

// What scripts call, a function for each kind of class. The module binds them.

void BindWebRequests();
void BindDownloadHandlers();
void BindUploadHandlers();
void BindCertificateHandlers();
