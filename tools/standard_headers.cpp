// Carries the precompiled header that all folders share.
