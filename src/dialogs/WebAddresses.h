#pragma once

// Pages of the maker's that the plug-in leads to. Settings of the build.
namespace WebAddress {
constexpr char Product[] = "https://www.nubrix.example";
constexpr char Support[] = "https://www.nubrix.example/support";
constexpr char ReleaseNotes[] = "https://www.nubrix.example/release-notes";
}
