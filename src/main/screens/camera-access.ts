import { execFile } from 'node:child_process';

/** A Mac shows the screen of an iPhone as it shows a camera's picture. */
export const CAMERA_REFUSED =
  'Tarvik needs Camera access to show an iPhone. Allow it in System Settings, Privacy & Security, Camera.';
const LIMIT = 5_000;
/** Restricted, and denied. One who was never asked is asked by the system as soon as the picture is wanted. */
const REFUSED = ['1', '2'];
const QUESTION = `ObjC.import('AVFoundation');
$.AVCaptureDevice.authorizationStatusForMediaType($.AVMediaTypeVideo)`;

/** Whether the person has said that programs like this one may not look. */
export function isCameraRefused(osascript = '/usr/bin/osascript'): Promise<boolean> {
  return new Promise((resolve) => {
    execFile(osascript, ['-l', 'JavaScript', '-e', QUESTION], { timeout: LIMIT }, (error, status) =>
      resolve(!error && REFUSED.includes(status.trim())),
    );
  });
}
