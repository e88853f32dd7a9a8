export const notices = {
  policy: {
    agreeContinue: 'I Agree & Continue',
    altLogo: 'VezorIvarive Logo',
    checkAllTooltip: 'Please check all boxes above to proceed',
    closePreview: 'Close Preview',
    exitApp: 'Exit Application',
    fallbackDescription:
      'We have updated our agreements. Please review them and agree to each one to continue.',
    fallbackEula: 'I agree to the [End User License Agreement (EULA)](https://{{site}}/eula)',
    fallbackPrivacy:
      'I acknowledge the updated [Privacy Policy](https://{{site}}/privacy-policy) and data processing terms.',
    fallbackTitle: 'Updated Terms of Service & Privacy Policy',
    fallbackTos:
      'I agree to the revised [Terms of Service](https://{{site}}/tos) and understand the usage guidelines.',
  },
  whatsNew: {
    changelog: 'Changelog Details',
    contributors: 'Contributors:',
    gotIt: 'Awesome, Got it!',
    highlights: 'Release Highlights',
    title: "What's New",
  },
  noticeBanner: {
    policyUpdate: 'Policy Update',
    policyUpdateDesc: 'We have updated our terms and conditions. Please review and agree to continue.',
    reviewAgree: 'Review & Agree',
    urgent: 'Urgent',
    notice: 'Notice',
    announcement: 'Announcement',
    dismiss: 'Dismiss notification',
    dismissAria: 'Dismiss banner',
  },
  serviceBanner: {
    offline: 'Service Offline',
    quorlOffline: 'VezorIvarive: {{status}}',
    playitOutage: 'Playit.gg: Service Outage Detected',
    outage: 'Outage',
    viewDetails: 'View Details',
    openStatusPage: 'Open status page',
    dismissNotification: 'Dismiss notification',
    dismissBanner: 'Dismiss status banner',
  },
  networkStatus: {
    restored: 'Connection restored!',
    copied: 'Diagnostic information copied to clipboard',
    dnsGuide: 'Updating DNS Guide',
    openDnsGuide: 'Open DNS updating guide',
    updateDns: 'Update DNS',
    copyTitle: 'Copy diagnostic details for support or debugging',
    copyInfo: 'Copy Info',
    checking: 'Checking...',
    retry: 'Retry',
    dismiss: 'Dismiss banner',
    offline: {
      title: 'No Internet Connection',
      message: 'Could not connect to the internet. Please check your network cable or Wi-Fi.',
      dnsFailedMessage: 'Unable to resolve domain names. Check your Wi-Fi or Ethernet connection.',
      connectionFailedMessage: 'Could not establish connection to the internet.',
    },
    poorConnection: {
      title: 'Poor Internet Connection',
      message: 'High latency or packet loss detected. Server queries and sync may take longer.',
      timeoutMessage: 'Network requests are timing out. High latency or packet loss detected.',
    },
    unstableConnection: {
      title: 'Unstable Internet Connection',
      message: 'Public gateway returned an unexpected status code.',
    },
    dnsSinkholed: {
      title: 'Connection Blocked by DNS Filter',
      resolvedPrivateMessage:
        'Domain "{{host}}" resolved to private/local address ({{ip}}). Try changing your DNS to 1.1.1.1.',
      blockedMessage: 'Your DNS server is blocking "{{host}}". Try changing your DNS to 1.1.1.1.',
    },
    securityBlocked: {
      title: 'Connection Refused / Blocked by Security Software',
      message:
        'Network connection was actively rejected. Antivirus or firewall software may be blocking requests.',
      previewTitle: 'Connection Blocked by Security Software',
      previewMessage:
        'Network connection was actively refused or reset (ECONNREFUSED). Antivirus or corporate firewall may be intercepting traffic.',
    },
  },
  cfDownload: {
    waiting: 'Waiting for CurseForge…',
    whatToDo: '{{name}}: press the download button on the page that has opened.',
    downloading: 'Downloading from CurseForge…',
    otherFile: 'Another file came from CurseForge',
    failed: 'CurseForge download failed',
  },
  cloudTransfer: {
    settingUp: 'Setting up from cloud',
    preparingUpload: 'Preparing cloud upload',
    preparingDownload: 'Preparing cloud download',
    uploading: 'Uploading to cloud',
    downloading: 'Downloading from cloud',
    preparing: 'Preparing…',
    uploaded: 'uploaded to cloud',
    downloaded: 'downloaded from cloud',
    uploadFailed: 'Cloud upload failed',
    downloadFailed: 'Cloud download failed',
  },
  ad: {
    freeMultihost: 'Free Razez-Eziv',
    learnMultihost: 'Learn about free Razez-Eziv',
  },
} as const;
